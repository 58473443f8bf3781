// From starting the host to the mounted page with its first answer from the API, beside a bare browser
// window that opens a static page.
import { spawn } from "node:child_process";
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "../desktop/browser/findBrowser.ts";
import { compare } from "./support/compare.ts";

const root = join(import.meta.dirname, "..");
const folder = mkdtempSync(join(tmpdir(), "tavo-bench-start-"));

let arrived = () => {};
const stopwatch = createServer((request, response) => {
  response.setHeader("Access-Control-Allow-Origin", "*");
  response.setHeader("Content-Type", "text/html");
  response.end(
    request.url === "/ready" ? "" : "<title>Static</title><p>Static</p><script>fetch('/ready')</script>",
  );
  if (request.url === "/ready") arrived();
});
await new Promise<void>((resolve) => stopwatch.listen(0, "127.0.0.1", resolve));
const address = `http://127.0.0.1:${(stopwatch.address() as AddressInfo).port}`;

// The program's own pages, with one script more. It calls the API as soon as the page can, and tells when there is
// an answer and the page stands.
const pages = join(folder, "pages");
cpSync(join(root, "dist", "pages"), pages, { recursive: true });
writeFileSync(
  join(pages, "probe.js"),
  `const happened = (name) => new Promise((resolve) => {
    let current;
    Object.defineProperty(window, name, {
      get: () => current,
      set: (value) => { current = value; if (value) resolve(value); },
    });
  });
  const answered = happened("__TAVOAGENT_CONFIG__").then(({ apiBase }) => fetch(apiBase + "/health"));
  Promise.all([answered, happened("__tavoRootMounted")]).then(() => fetch("${address}/ready"));`,
);
const entry = join(pages, "index.html");
writeFileSync(
  entry,
  readFileSync(entry, "utf8").replace("</body>", '<script src="/probe.js"></script></body>'),
);

/** Milliseconds from starting the program to its page's message. */
async function untilReady(program: string, args: string[], env = {}): Promise<number> {
  const start = performance.now();
  const ready = new Promise<void>((resolve) => {
    arrived = resolve;
  });
  const child = spawn(program, args, { stdio: "ignore", env: { ...process.env, ...env } });
  await ready;
  const time = performance.now() - start;
  const ended = new Promise((resolve) => child.once("exit", resolve));
  child.kill("SIGTERM");
  await ended;
  return time;
}

try {
  await compare({
    name: "start to the first answer",
    atMost: 1.5,
    product: () =>
      untilReady(
        process.execPath,
        [join(root, "host", "main.ts"), "--window=headless", "--api-port=0", `--pages=${pages}`],
        {
          TAVOAGENT_DATA_DIR: join(folder, "data"),
          HOME: folder,
          // As `npm start` does.
          NODE_COMPILE_CACHE: join(root, ".cache", "compiled"),
        },
      ),
    baseline: () =>
      untilReady(findBrowser() as string, [
        "--headless=new",
        ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
        "--no-first-run",
        "--disable-background-networking",
        `--user-data-dir=${join(folder, "plain")}`,
        `--app=${address}/`,
      ]),
  });
} finally {
  stopwatch.close();
  stopwatch.closeAllConnections();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
