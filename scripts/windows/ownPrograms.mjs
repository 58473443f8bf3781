import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:net";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { linuxPath } from "./wine.mjs";

/**
 * How long to wait for the rest of the output after bash has ended. Programs that it left in the background would keep
 * the output open.
 */
const DRAIN_MS = 200;

/**
 * Starts Linux's own browser or bash whenever the host under Wine starts `browser.exe` or `bash.exe` (see
 * `program.cjs`). Returns the port on which those ask for it.
 */
export async function serveOwnPrograms() {
  const server = createServer((connection) => {
    let head = Buffer.alloc(0);
    const readHead = (data) => {
      head = Buffer.concat([head, data]);
      const end = head.indexOf("\n");
      if (end < 0) return;
      connection.off("data", readHead);
      const asked = JSON.parse(head.subarray(0, end).toString());
      if (asked.name === "browser") playBrowser(connection, asked, head.subarray(end + 1));
      else playBash(connection, asked);
    };
    connection.on("data", readHead).on("error", () => {});
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return server.address().port;
}

function playBrowser(connection, { args, env }, firstWords) {
  const program = process.env.TAVOAGENT_BROWSER ?? "chromium";
  const browser = spawn(program, ["--no-sandbox", "--test-type", ...args.map(linuxPath)], {
    env: { ...process.env, ...env },
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const [, , , input, output] = browser.stdio;
  input.on("error", () => {});
  input.write(firstWords);
  connection.pipe(input);
  output.pipe(connection);
  browser.on("exit", () => connection.end());
  connection.on("close", () => browser.kill());
}

function playBash(connection, { args, cwd, env }) {
  const bash = spawn("bash", args, {
    cwd: linuxPath(cwd),
    env: { ...process.env, ...env, TAVO_NODE: join(import.meta.dirname, "node.mjs") },
    stdio: ["ignore", "pipe", "ignore"],
    detached: true,
  });
  bash.stdout.pipe(connection, { end: false });
  bash.on("exit", async (code) => {
    await Promise.race([once(bash.stdout, "close"), delay(DRAIN_MS)]);
    connection.end(Buffer.of(code ?? 137));
  });
  connection.resume().on("close", () => {
    if (bash.exitCode === null && bash.signalCode === null) process.kill(-bash.pid, "SIGKILL");
  });
}
