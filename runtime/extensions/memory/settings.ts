import { readFileSync } from "node:fs";
import { recordOf } from "../../../shared/looseValues.ts";

/** The extension's own names for its settings file and its folder, in the agent directory. */
export const DEFAULT_SETTINGS_FILE = "memory-settings.json";
export const DEFAULT_MEMORY_FOLDER = "memory-data";

const DEFAULTS = {
  /** In any other mode the model is only told to search. */
  memoryMode: "legacy-inject",
  memoryDir: DEFAULT_MEMORY_FOLDER,
  projectsMemoryDir: "project-memory",
  userCharLimit: 4_000,
  /** The limit of each of the other documents. */
  memoryCharLimit: 6_000,
  /** Off, the model is never asked for a review, whatever the occasion. */
  reviewEnabled: true,
  /** Turns, and tool calls, from one review to the next. */
  nudgeInterval: 8,
  nudgeToolCalls: 15,
  reviewRecentMessages: 24,
  correctionDetection: true,
  flushOnCompact: true,
  flushOnShutdown: false,
  autoConsolidate: true,
  /** With any other a full document refuses additions. */
  memoryOverflowStrategy: "auto-consolidate",
  /** A review keeps what the user wants always or never. */
  standingInstructionsEnabled: true,
  /** The newest lessons go into the prompt. */
  failureInjectionEnabled: true,
};

export type MemorySettings = typeof DEFAULTS;

/** A file that is missing or holds no JSON object counts as empty. */
export function readSettingsFile(path: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(readFileSync(path, "utf8").trim());
    return recordOf(value);
  } catch {
    return {};
  }
}

/** A value of the wrong kind gives way to the default. */
export function readMemorySettings(path: string): MemorySettings {
  const written = readSettingsFile(path);
  const settings = Object.entries(DEFAULTS).map(([key, usual]) => {
    const value = written[key];
    const isSound = typeof value === typeof usual && (typeof value !== "number" || value > 0);
    return [key, isSound ? value : usual];
  });
  return Object.fromEntries(settings);
}
