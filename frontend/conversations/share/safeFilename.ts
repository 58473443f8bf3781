/** A name that every file system takes. */
export function safeFilename(name: string): string {
  const safe = name.replace(/[\\/:*?"<>|]/g, "_").replace(/\s+/g, " ");
  return safe.trim().slice(0, 80) || "conversation";
}
