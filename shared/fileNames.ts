/** The last part of a path; either separator counts, also at its end. */
export function baseName(path: string): string {
  return path.split(/[\\/]/).findLast(Boolean) ?? path;
}

/** In lower case and without the dot; empty when the file's name has none. */
export function extensionOf(path: string): string {
  return /\.([^.\\/]*)$/.exec(path)?.[1]?.toLowerCase() ?? "";
}

/** The last part of a name or path that comes from outside, in a form that every system takes. */
export function safeFileName(name: string): string {
  const safe = baseName(name)
    .trim()
    // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows allows none in a name
    .replace(/[<>:"/\\|?*`\u0000-\u001f]/g, "_")
    .replace(/[. ]+$/, "")
    .slice(0, 180);
  return safe || "attachment";
}

/** What the system or an office program puts beside the user's files for itself. */
export function isHousekeepingFile(name: string): boolean {
  return /^(~\$.*|desktop\.ini|thumbs\.db|\.ds_store)$/i.test(name);
}
