import { appendTextFile, exists, mkdir, readDir, remove } from "../desktopBridge/fileSystem.ts";
import { appDataDir } from "../desktopBridge/paths.ts";
import type { LogFileBackend } from "./LogFiles.ts";

/** The folder "logs" beside the user's data, reached through the host. */
export const logFileBackend: LogFileBackend = {
  logDir: async () => `${await appDataDir()}/logs`,
  exists,
  mkdir,
  appendTextFile,
  readDir,
  remove,
};
