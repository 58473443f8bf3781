import { baseName } from "../../../shared/fileNames.ts";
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

/** By its path, or by its name where only one file has it. */
export function createProducedFileMentions(paths: readonly string[], scope: FileScope): FileMentionResolver {
  return {
    resolve(value) {
      const candidates = paths.includes(value) ? [value] : paths.filter((path) => baseName(path) === value);
      const [path] = candidates;
      if (path === undefined || candidates.length > 1) return undefined;
      return { path, open: () => void openFile(path, scope) };
    },
  };
}
