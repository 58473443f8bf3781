import { onFlush } from "../pageLifecycle.ts";
import { type LogFileBackend, LogFiles } from "./LogFiles.ts";

type Level = "debug" | "info" | "warn" | "error";

interface LogEntry {
  level: Level;
  module: string;
  message: string;
  timestamp: number;
  data?: unknown;
}

const MAX_ENTRIES = 500;
const DISK_LOG_LEVELS = new Set<Level>(["warn", "error"]);

/** The last 500 entries of all levels, as a ring. In the browser's developer tools they are in `__tavoLog`. */
const entries: LogEntry[] = [];
Object.assign(globalThis, { __tavoLog: entries });
let next = 0;
let files: LogFiles | undefined;

export type Logger = Record<Level, (message: string, data?: unknown) => void>;

export function createLogger(module: string): Logger {
  const at = (level: Level) => (message: string, data?: unknown) => {
    const entry = { level, module, message, timestamp: Date.now(), ...(data !== undefined && { data }) };
    entries[next] = entry;
    next = (next + 1) % MAX_ENTRIES;
    if (DISK_LOG_LEVELS.has(level)) files?.append(formatEntryForDisk(entry));
    console[level](`[${module}]`, message, ...(data ? [data] : []));
  };
  return { debug: at("debug"), info: at("info"), warn: at("warn"), error: at("error") };
}

/** From now on warnings and errors go into the log files too. */
export function configureLoggerPersistence(backend: LogFileBackend): void {
  const configured = new LogFiles(backend);
  files = configured;
  onFlush(() => configured.flush());
}

function formatEntryForDisk({ level, module, message, timestamp, data }: LogEntry): string {
  const line = `${new Date(timestamp).toISOString()} [${level.toUpperCase()}] [${module}] ${message}`;
  const text = data ? jsonOf(data) : undefined;
  return text === undefined ? line : `${line} ${text}`;
}

function jsonOf(data: unknown): string | undefined {
  try {
    // `JSON.stringify` shows nothing of an `Error`, so its stack is logged, which begins with the message.
    return JSON.stringify(data, (_, value) =>
      value instanceof Error ? (value.stack ?? String(value)) : value,
    );
  } catch {
    return undefined;
  }
}
