// Built into `browser.exe` and `bash.exe` for tests under Wine. Passes its arguments and pipes to Linux's own browser
// or bash (see `ownPrograms.mjs`).
const net = require("node:net");
const { basename } = require("node:path");

const name = basename(process.execPath, ".exe");
const { TAVO_PROGRAMS_PORT: port } = process.env;
const env = Object.fromEntries(
  Object.entries(process.env).filter(([variable]) => /^(COMMAND_TO_RUN|DISPLAY|TAVO_\w+)$/.test(variable)),
);
const connection = net.connect(Number(port), "127.0.0.1", () => {
  const args = process.argv.slice(2);
  connection.write(`${JSON.stringify({ name, args, cwd: process.cwd(), env })}\n`);
  if (name === "browser") joinBrowser();
  else joinBash();
});
connection.on("error", () => {});

function joinBrowser() {
  const [input, output] = [3, 4].map((fd) => new net.Socket({ fd }));
  for (const pipe of [input, output]) pipe.on("error", () => {});
  input.pipe(connection);
  connection.pipe(output);
  connection.on("close", () => process.exit(0));
}

/** Writes bash's output to standard output, except for the last byte, which is the exit code. */
function joinBash() {
  let last = Buffer.alloc(0);
  connection.on("data", (data) => {
    const all = Buffer.concat([last, data]);
    process.stdout.write(all.subarray(0, -1));
    last = all.subarray(-1);
  });
  connection.on("close", () => {
    process.exitCode = last[0] ?? 1;
  });
}
