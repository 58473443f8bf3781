import { defineConfig } from "vitest/config";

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
        },
      },
    ],
    // Modules of the pages are tested against a real host without a browser.
    execArgv: ["--experimental-eventsource"],
    // Each worker drives a host and a browser, and mostly waits for them.
    maxWorkers: "75%",
    silent: "passed-only",
    // A whole program with its browser takes a few seconds to start, more on a busy machine.
    testTimeout: 120_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 45_000 } },
  },
});
