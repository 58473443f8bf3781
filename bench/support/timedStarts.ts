import { spawn } from "node:child_process";
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "../../desktop/browser/findBrowser.ts";

/**
 * "answered": the page is mounted and the API has answered. "typing": the splash screen disappears and the composer has
 * the keyboard.
 */
export type Moment = "answered" | "typing";

/**
 * A script for the program's page. It tells the server at `stopwatch` when each `Moment` has come, and how many bytes
 * of scripts were loaded until then.
 */
const probe = (stopwatch: string) => `
  const happened = (name) => new Promise((resolve) => {
    let current;
    Object.defineProperty(window, name, {
      get: () => current,
      set: (value) => { current = value; if (value) resolve(value); },
    });
  });
  const report = (moment) => {
    const scripts = performance.getEntriesByType("resource").filter(({ name }) => name.includes("/assets/") && name.endsWith(".js"));
    fetch("${stopwatch}/" + moment + "?bytes=" + scripts.reduce((sum, each) => sum + each.decodedBodySize, 0));
  };
  const answered = happened("__TAVOAGENT_CONFIG__").then(({ apiBase }) => fetch(apiBase + "/health"));
  Promise.all([answered, happened("__tavoRootMounted")]).then(() => report("answered"));
  const focused = new Promise((resolve) => {
    addEventListener("focusin", ({ target }) => target.isContentEditable && resolve());
  });
  const uncovered = new Promise((resolve) => {
    new MutationObserver(resolve).observe(document.getElementById("tavo-boot"), { attributeFilter: ["class"] });
  });
  Promise.all([focused, uncovered]).then(() => report("typing"));`;

/** Times how long the program in the folder `root`, or a bare browser window, takes to start. */
export async function timedStarts(root = join(import.meta.dirname, "..", "..")) {
  const folder = mkdtempSync(join(tmpdir(), "tavo-bench-start-"));
  let arrived = (_url: URL) => {};
  const stopwatch = createServer((request, response) => {
    response.setHeader("Access-Control-Allow-Origin", "*");
    response.setHeader("Content-Type", "text/html");
    response.end(
      request.url === "/" ? "<title>Static</title><p>Static</p><script>fetch('/answered')</script>" : "",
    );
    arrived(new URL(request.url ?? "/", address));
  });
  await new Promise<void>((resolve) => stopwatch.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(stopwatch.address() as AddressInfo).port}`;

  // A copy of the program's pages with the script that reports to the stopwatch.
  const pages = join(folder, "pages");
  cpSync(join(root, "dist", "pages"), pages, { recursive: true });
  writeFileSync(join(pages, "probe.js"), probe(address));
  const entry = join(pages, "index.html");
  writeFileSync(
    entry,
    readFileSync(entry, "utf8").replace("</body>", '<script src="/probe.js"></script></body>'),
  );

  async function measure(moment: Moment, program: string, args: string[], env = {}) {
    const start = performance.now();
    const reported = new Promise<URL>((resolve) => {
      arrived = (url) => url.pathname === `/${moment}` && resolve(url);
    });
    const child = spawn(program, args, { stdio: "ignore", env: { ...process.env, ...env } });
    const scriptBytes = Number((await reported).searchParams.get("bytes"));
    const milliseconds = performance.now() - start;
    const ended = new Promise((resolve) => child.once("exit", resolve));
    child.kill("SIGTERM");
    await ended;
    return { milliseconds, scriptBytes };
  }

  return {
    /** Starts the program. Its data folder is `data` in `home`. */
    program: (moment: Moment, { home = folder, env = {} } = {}) =>
      measure(
        moment,
        process.execPath,
        [join(root, "host", "main.ts"), "--window=headless", "--api-port=0", `--pages=${pages}`],
        {
          TAVOAGENT_DATA_DIR: join(home, "data"),
          HOME: home,
          // The same cache of compiled code that `npm start` uses.
          NODE_COMPILE_CACHE: join(root, ".cache", "compiled"),
          ...env,
        },
      ),
    bareWindow: () =>
      measure("answered", findBrowser() as string, [
        "--headless=new",
        ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
        "--no-first-run",
        "--disable-background-networking",
        `--user-data-dir=${join(folder, "plain")}`,
        `--app=${address}/`,
      ]),
    close() {
      stopwatch.close();
      stopwatch.closeAllConnections();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
