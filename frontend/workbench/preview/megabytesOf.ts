/** The size of a file in megabytes as the user reads it, such as "0.6" or "48". */
export function megabytesOf(bytes: number): string {
  const megabytes = bytes / 2 ** 20;
  return megabytes.toFixed(megabytes < 10 ? 1 : 0);
}
