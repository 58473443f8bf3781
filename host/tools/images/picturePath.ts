/** Models copy paths with the quotes that stood around them. */
export function unquoted(path: string): string {
  return /^(["'])(.*)\1$/s.exec(path)?.[2] ?? path;
}
