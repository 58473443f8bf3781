import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["**/*.test.{ts,tsx,mjs}"],
    exclude: ["node_modules", "dist", ".cache"],
    globalSetup: ["e2e/support/buildPages.ts"],
    // Modules of the pages are tested against a real host without a browser.
    execArgv: ["--experimental-eventsource"],
    // Each worker drives a host and a browser, which need cores too.
    maxWorkers: "40%",
    silent: "passed-only",
    // A whole program with its browser takes a few seconds to start, more on a busy machine.
    testTimeout: 120_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 45_000 } },
  },
});
