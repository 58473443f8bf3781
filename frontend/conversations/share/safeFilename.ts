/** A name that every file system takes, for files and folders. */
export function safeFilename(name: string): string {
  const safe = name.replace(/[\\/:*?"<>|]/g, "_").replace(/\s+/g, " ");
  const short = safe.trim().slice(0, 80);
  // `slice` can cut a character in half, and half a character makes no valid name. And Windows cannot open a folder
  // whose name ends in a dot or a blank.
  return short.replace(/[\ud800-\udbff]$/, "").replace(/[. ]+$/, "") || "conversation";
}
