/**
 * The form in which names and paths are compared. A Mac writes "ü" as two characters, in its own files and in the
 * archives and mails that leave it; everybody else writes one.
 */
export function composed(name: string): string {
  return name.normalize();
}
