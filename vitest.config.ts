import { defineConfig } from "vitest/config";
import { PATIENCE_MS } from "./e2e/support/patience.ts";

const notOurs = ["node_modules", "dist", ".cache"];

export default defineConfig({
  test: {
    // Only the tests in a window need the built pages: a small one begins at once. In a whole run the names decide which
    // project goes first: the small tests fill the workers that the last programs leave free.
    projects: [
      {
        extends: true,
        test: { name: "small", include: ["**/*.test.{ts,tsx,mjs}"], exclude: [...notOurs, "e2e"] },
      },
      {
        extends: true,
        test: {
          name: "program",
          include: ["e2e/**/*.test.ts"],
          exclude: notOurs,
          globalSetup: ["e2e/support/buildPages.ts"],
          runner: "e2e/support/EvidenceRunner.ts",
          // Some go through a whole day of work.
          testTimeout: 10 * PATIENCE_MS,
          hookTimeout: 10 * PATIENCE_MS,
        },
      },
    ],
    // Modules of the pages are tested against a real host without a browser.
    execArgv: ["--experimental-eventsource"],
    // Each worker drives a host and a browser, and mostly waits for them.
    maxWorkers: "75%",
    silent: "passed-only",
    expect: { poll: { timeout: PATIENCE_MS } },
    // What a test waits for has a limit of its own. These only end one that hangs.
    testTimeout: 2 * PATIENCE_MS,
    hookTimeout: 2 * PATIENCE_MS,
  },
});
