/** A name that every file system takes, for files and folders. */
export function safeFilename(name: string): string {
  const safe = name.replace(/[\\/:*?"<>|]/g, "_").replace(/\s+/g, " ");
  const short = safe.trim().slice(0, 80);
  // Half a character makes no name, and a folder on Windows that ends in a dot or a blank can't be opened.
  return short.replace(/[\ud800-\udbff]$/, "").replace(/[. ]+$/, "") || "conversation";
}
