import { readFileSync } from "node:fs";
import { recordOf } from "../../../shared/looseValues.ts";

/** The extension's own names for its settings file and its folder in the agent directory. The host renames both. */
export const DEFAULT_SETTINGS_FILE = "memory-settings.json";
export const DEFAULT_MEMORY_FOLDER = "memory-data";

const DEFAULTS = {
  /** With this value, every system prompt contains the notes. With any other, the model is only told to search. */
  memoryMode: "legacy-inject",
  memoryDir: DEFAULT_MEMORY_FOLDER,
  projectsMemoryDir: "project-memory",
  userCharLimit: 4_000,
  /** The most characters that each document other than `USER.md` may have. */
  memoryCharLimit: 6_000,
  /** If false, the model never reviews a conversation, whatever the settings below say. */
  reviewEnabled: true,
  /** A conversation is reviewed after `nudgeInterval` turns, or after `nudgeToolCalls` tool calls. */
  nudgeInterval: 8,
  nudgeToolCalls: 15,
  reviewRecentMessages: 24,
  correctionDetection: true,
  flushOnCompact: true,
  flushOnShutdown: false,
  autoConsolidate: true,
  /** With any other value, a full document refuses new entries. With this one, the model shortens it. */
  memoryOverflowStrategy: "auto-consolidate",
  /** Whether reviews also save what the user wants done always or never. */
  standingInstructionsEnabled: true,
  /** Whether the system prompt contains the newest lessons. */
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

/** A setting whose value has the wrong type gets its default. */
export function readMemorySettings(path: string): MemorySettings {
  const written = readSettingsFile(path);
  const settings = Object.entries(DEFAULTS).map(([key, usual]) => {
    const value = written[key];
    const isSound = typeof value === typeof usual && (typeof value !== "number" || value > 0);
    return [key, isSound ? value : usual];
  });
  return Object.fromEntries(settings);
}
