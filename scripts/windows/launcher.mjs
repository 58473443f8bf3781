#!/usr/bin/env node
// Tests start this in place of the host. It starts the real one under Wine, and passes on its messages, output and exit
// code.
import { spawn } from "node:child_process";
import { openSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { root } from "../setup.mjs";
import { folder, windowsPath, wine } from "./wine.mjs";

const { HOME: home, TAVO_TEST_PAGES: pages, ...rest } = process.env;
// These variables configure this launcher's own process and would confuse the host.
for (const name of ["NODE_CHANNEL_FD", "NODE_OPTIONS"]) delete rest[name];
for (const name of ["TAVOAGENT_DATA_DIR", "NODE_EXTRA_CA_CERTS"])
  if (rest[name]) rest[name] = windowsPath(rest[name]);

let control;
const server = createServer((connection) => {
  control = connection.on("error", () => {});
  let text = "";
  connection.setEncoding("utf8").on("data", (more) => {
    const lines = (text + more).split("\n");
    text = lines.pop();
    for (const line of lines) process.send?.(JSON.parse(line));
  });
});
process.on("SIGTERM", () => control?.write("quit"));

server.listen(0, "127.0.0.1", () => {
  const [command, args, { env }] = wine(
    [
      join(folder, "node.exe"),
      ...["-r", windowsPath(join(root, "scripts", "windows", "hostPrelude.cjs"))],
      windowsPath(join(root, "host", "main.ts")),
      `--pages=${windowsPath(pages)}`,
      ...process.argv.slice(2),
    ],
    {
      ...rest,
      // As in a normal start. With the default of four threads, a single one that hangs would slow the tests.
      UV_THREADPOOL_SIZE: "32",
      TAVO_USER_FOLDER: windowsPath(home),
      TAVOAGENT_BROWSER: windowsPath(join(folder, "browser.exe")),
      TAVO_CONTROL_PORT: String(server.address().port),
    },
  );
  // Under Wine, Node.js can only write its output to a file, so `tail` passes it on.
  const log = join(home, "windows-host.log");
  const output = openSync(log, "w");
  let code = 1;
  const host = spawn(command, args, { stdio: ["ignore", output, output], env }).on("exit", (ended) => {
    code = ended ?? 1;
  });
  spawn("tail", ["-n", "+1", "-f", "-s", "0.1", `--pid=${host.pid}`, log], {
    stdio: ["ignore", "inherit", "inherit"],
  }).on("exit", () => process.exit(code));
});
