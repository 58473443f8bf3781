import { spawn } from "node:child_process";

const HOLDER = `
  const file = new (require("node:sqlite").DatabaseSync)(process.argv[1], { timeout: 5000 });
  file.exec("SELECT * FROM sqlite_schema");
  process.stdin.resume().on("end", () => file.close());`;

/**
 * Has another process keep a database open for as long as this one lives. Outside Windows a process loses its locks on a file
 * as soon as any part of it closes that file, be it after a search, a copy or a preview. The next program to close the
 * database would then take itself for the last one, and delete the journal into which we still write.
 *
 * Answers how to let go of the file, after everybody here: the holder then puts the journal into it.
 */
export function holdOpen(databasePath: string): () => Promise<unknown> {
  if (process.platform === "win32") return async () => {};
  const holder = spawn(process.execPath, ["-e", HOLDER, databasePath], {
    stdio: ["pipe", "ignore", "ignore"],
  });
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  holder.once("error", () => end()).once("exit", () => end());
  // It may have been ended from outside.
  holder.stdin.on("error", () => {});
  holder.unref();
  return () => {
    holder.ref();
    holder.stdin.end();
    return ended;
  };
}
