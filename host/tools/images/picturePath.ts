/** The path as it is taken: models copy it with the quotes that stood around it. */
export function picturePath(written: string): string {
  const path = written.trim();
  return /^(["'])(.*)\1$/s.exec(path)?.[2] ?? path;
}
