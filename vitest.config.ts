import { defineConfig } from "vitest/config";
import { PATIENCE_MS } from "./e2e/support/patience.ts";

const notOurs = ["node_modules", "dist", ".cache"];

export default defineConfig({
  test: {
    // Two projects, because only the tests in a window need the built pages, and a small test can then start at once.
    // In a full run the projects run in the order of their names, so the small tests fill the workers that the last
    // large ones leave free.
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
        },
      },
    ],
    // Some tests run modules of the pages against a real host without a browser, and those need `EventSource`.
    execArgv: ["--experimental-eventsource"],
    // Each worker also starts a host and a browser, so there are fewer workers than processors. Not many fewer, since a
    // worker mostly waits for those two.
    maxWorkers: "75%",
    silent: "passed-only",
    expect: { poll: { timeout: PATIENCE_MS } },
    // Each step that a test waits for has its own limit. This one only ends a test that hangs.
    testTimeout: 300_000,
    hookTimeout: 300_000,
  },
});
