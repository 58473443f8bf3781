/** A short unique id of lower-case letters and digits, fit for file names and conversation ids. */
export function generateId(): string {
  return Date.now().toString(36) + Math.random().toString(36).slice(2, 10);
}
