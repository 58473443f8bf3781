import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";

// The code of a process that holds the database open. Ctrl+C and a logout send their signal to it, too. It ignores
// them, because the program is still saving.
const HOLDER = `
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => {});
  const file = new (require("node:sqlite").DatabaseSync)(process.argv[1], { timeout: 5000 });
  file.exec("PRAGMA journal_mode = WAL; SELECT * FROM sqlite_schema");
  process.stdin.resume().on("end", () => file.close());
  console.log("held");`;

/**
 * Has another process keep the database open for as long as this one lives. Call it before anything here opens the
 * file.
 *
 * Outside Windows a process loses all its locks on a file as soon as any part of it closes that file, for example after
 * a search, a copy or a preview. Without the holder, the next program to close the database would take itself for the
 * last user, and delete the journal into which we still write.
 *
 * Returns a function that ends the holder. Call it after everything here has closed the file: the holder then moves the
 * journal into the database.
 */
export async function holdOpen(databasePath: string): Promise<() => Promise<unknown>> {
  if (process.platform === "win32") return async () => {};
  // If the folder or the file cannot be used, the code that opens the database will report it.
  await mkdir(dirname(databasePath), { recursive: true }).catch(() => {});
  const holder = spawn(process.execPath, ["-e", HOLDER, databasePath], {
    stdio: ["pipe", "pipe", "ignore"],
  });
  const ended = new Promise((resolve) => holder.once("error", resolve).once("exit", resolve));
  // If somebody has killed the holder, closing its stdin fails. Without a listener that error would end the host.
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
