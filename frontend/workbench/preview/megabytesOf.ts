/** For texts that say how large a file is: "0.6", "48". */
export function megabytesOf(bytes: number): string {
  const megabytes = bytes / 2 ** 20;
  return megabytes.toFixed(megabytes < 10 ? 1 : 0);
}
