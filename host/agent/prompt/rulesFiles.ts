import { CONTEXT_FILE_NAMES } from "../../../runtime/resources/contextFiles.ts";

/** The names of files with rules for all of the user's work. */
export const HOME_CONTEXT_FILENAMES = ["TAVO.md", ...CONTEXT_FILE_NAMES];
/** Only read in folders without an `AGENTS.md`, which the agent runtime reads by itself. */
export const TAVO_FALLBACK_CONTEXT_FILENAMES = ["TAVO.md", ".tavo.md"];

const everyName = new Set(
  [...HOME_CONTEXT_FILENAMES, ...TAVO_FALLBACK_CONTEXT_FILENAMES].map((name) => name.toLowerCase()),
);

/** Whether the agent would take a file of this name for the user's rules, on any system. */
export function isRulesFile(name: string): boolean {
  // Windows ignores dots and blanks at the end of a name.
  return everyName.has(name.replace(/[. ]+$/, "").toLowerCase());
}
