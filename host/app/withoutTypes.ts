import { readFileSync } from "node:fs";
import { stripTypeScriptTypes } from "node:module";

/** A TypeScript file as the JavaScript that a browser runs. */
export function withoutTypes(path: string): string {
  // Node warns on standard error that the function may still change; that is no news for our users.
  const { emitWarning } = process;
  process.emitWarning = () => {};
  try {
    return stripTypeScriptTypes(readFileSync(path, "utf8"));
  } finally {
    process.emitWarning = emitWarning;
  }
}
