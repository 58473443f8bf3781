/** The path of a dropped, pasted or picked file; empty if it isn't on the disk, like a picture from a web page. */
export async function nativePathForFile(file: File): Promise<string> {
  try {
    return (await window.__TAVOAGENT_FILES__?.getPathForFile(file)) ?? "";
  } catch {
    return "";
  }
}
