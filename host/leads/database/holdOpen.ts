import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";

// Ctrl+C and a logout reach it as well, while the program still saves.
const HOLDER = `
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => {});
  const file = new (require("node:sqlite").DatabaseSync)(process.argv[1], { timeout: 5000 });
  file.exec("PRAGMA journal_mode = WAL; SELECT * FROM sqlite_schema");
  process.stdin.resume().on("end", () => file.close());
  console.log("held");`;

/**
 * Has another process keep a database open for as long as this one lives; to be called before anybody here opens it. Outside
 * Windows a process loses its locks on a file as soon as any part of it closes that file, be it after a search, a copy or a
 * preview. The next program to close the database would then take itself for the last one, and delete the journal into which
 * we still write.
 *
 * Answers how to let go of the file, after everybody here: the holder then puts the journal into it.
 */
export async function holdOpen(databasePath: string): Promise<() => Promise<unknown>> {
  if (process.platform === "win32") return async () => {};
  // Whatever is wrong with the folder or the file, whoever opens it here will tell.
  await mkdir(dirname(databasePath), { recursive: true }).catch(() => {});
  const holder = spawn(process.execPath, ["-e", HOLDER, databasePath], {
    stdio: ["pipe", "pipe", "ignore"],
  });
  const ended = new Promise((resolve) => holder.once("error", resolve).once("exit", resolve));
  // It may have been ended from outside.
  holder.stdin.on("error", () => {});
  await Promise.race([once(holder.stdout, "data"), ended]);
  holder.stdout.destroy();
  holder.unref();
  return () => {
    holder.ref();
    holder.stdin.end();
    return ended;
  };
}
