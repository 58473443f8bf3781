import { CONTEXT_FILE_NAMES } from "../../../runtime/resources/contextFiles.ts";

/** Rules for all of the user's work. */
export const HOME_CONTEXT_FILENAMES = ["TAVO.md", ...CONTEXT_FILE_NAMES];
/** Read in folders without a file that the agent runtime reads by itself. */
export const TAVO_FALLBACK_CONTEXT_FILENAMES = ["TAVO.md", ".tavo.md"];

const everyName = new Set(
  [...HOME_CONTEXT_FILENAMES, ...TAVO_FALLBACK_CONTEXT_FILENAMES].map((name) => name.toLowerCase()),
);

/** Whether the agent would take a file of this name for the user's rules, on any system. */
export function isRulesFile(name: string): boolean {
  // Windows leaves out dots and blanks at the end.
  return everyName.has(name.replace(/[. ]+$/, "").toLowerCase());
}
