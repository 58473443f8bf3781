import { access } from "node:fs/promises";

/** For paths that may lie on a network drive: `existsSync` would hold the whole program up while that does not answer. */
export function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
