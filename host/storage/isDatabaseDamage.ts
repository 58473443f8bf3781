/** SQLite's codes for a corrupt file, and for one that is no database at all. */
const DAMAGED = [11, 26];

/** Whether a failure of `node:sqlite` means that the file itself is damaged. */
export function isDatabaseDamage(error: unknown): boolean {
  const { errcode = 0 }: { errcode?: number } = Object(error);
  // The low byte is the kind of error. The other bits only describe it more closely.
  return DAMAGED.includes(errcode & 0xff);
}
