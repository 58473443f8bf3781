import type { FileScope } from "../chatScope.ts";
import { openFile } from "./openFile.ts";

export interface FileMention {
  path: string;
  open(): void;
}

/** Finds the file that a turn made and its answer names. */
export interface FileMentionResolver {
  resolve(value: string): FileMention | undefined;
}

/** By its path, or by the end of it where only one file's path ends so. */
export function createProducedFileMentions(paths: readonly string[], scope: FileScope): FileMentionResolver {
  return {
    resolve(value) {
      const wanted = identityOf(value);
      const candidates = paths.filter((path) => wanted && identityOf(path).endsWith(wanted));
      const [path] =
        candidates.length > 1 ? candidates.filter((each) => identityOf(each) === wanted) : candidates;
      if (path === undefined) return undefined;
      return { path, open: () => void openFile(path, scope) };
    },
  };
}

/** Begins with "/", and is the same however the path is written. Empty for no path. */
function identityOf(path: string): string {
  const steps = path
    .replace(/^(file|sandbox):/i, "")
    .split(/[\\/]/)
    .filter((step) => step && step !== ".");
  return steps.map((step) => `/${step.toLowerCase()}`).join("");
}
