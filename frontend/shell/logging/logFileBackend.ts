import { appendTextFile, exists, mkdir, readDir, remove } from "../desktopBridge/fileSystem.ts";
import { appDataDir } from "../desktopBridge/paths.ts";
import type { LogFileBackend } from "./LogFiles.ts";

/** Writes the log files through the host, into the folder `logs` of the data folder. */
export const logFileBackend: LogFileBackend = {
  logDir: async () => `${await appDataDir()}/logs`,
  exists,
  mkdir,
  appendTextFile,
  readDir,
  remove,
};
