// Read before a server's own code (`node -r`), so that tests can tell which processes there were.
const { appendFileSync } = require("node:fs");

if (process.env.PID_FILE) appendFileSync(process.env.PID_FILE, `${process.pid}\n`);

// A server that outlives the end of its input, and a polite request to go.
if (process.env.STUBBORN) {
  setInterval(() => {}, 1_000);
  process.on("SIGTERM", () => {});
}
