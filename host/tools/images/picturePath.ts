/** Removes quotes around a path, which models copy from the text together with it. */
export function picturePath(written: string): string {
  const path = written.trim();
  return /^(["'])(.*)\1$/s.exec(path)?.[2] ?? path;
}
