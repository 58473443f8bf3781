/** Where a dropped, pasted or picked file lies on the disk; empty for one that has no place there. */
export async function nativePathForFile(file: File): Promise<string> {
  try {
    return (await window.__TAVOAGENT_FILES__?.getPathForFile(file)) ?? "";
  } catch {
    return "";
  }
}
