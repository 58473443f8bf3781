import { readdirSync, readFileSync } from "node:fs";

/** The command lines of all processes that were started for a home folder. Only Linux tells them. */
export function processesOf(home: string): string[] {
  if (process.platform !== "linux") return [];
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => {
      const [command, environment] = ["cmdline", "environ"].map((file) => read(`/proc/${id}/${file}`));
      return `${command}${environment}`.includes(home) ? `${id} ${command?.replaceAll("\0", " ")}` : [];
    });
}

/** Nothing of a process that has just ended. */
function read(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}
