import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/** Writes a shell script in the place of another system's program. Gives what tells the arguments of its runs. */
export function standInProgram(path: string, script = ""): () => string[][] {
  const record = `${path}.runs`;
  mkdirSync(dirname(path), { recursive: true });
  const recording = `printf '%s\\037' "$@" "\n" >> '${record}'`;
  writeFileSync(path, `#!/bin/sh\n${recording}\n${script}\n`, { mode: 0o755 });
  return () => {
    const runs = existsSync(record) ? readFileSync(record, "utf8").split("\x1f\n\x1f") : [];
    return runs.slice(0, -1).map((run) => run.split("\x1f"));
  };
}
