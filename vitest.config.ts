import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["**/*.test.{ts,tsx}"],
    exclude: ["node_modules", "dist", ".cache"],
    globalSetup: ["e2e/support/buildPages.ts"],
    // A whole program with its browser takes a few seconds to start, more on a busy machine.
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
