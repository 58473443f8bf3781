/*
 * Loads the browser panel's code by dynamic import when `start` is called.
 */
import type { Feature } from "../shell/features/Feature.ts";

export const browser: Feature = {
  start: async () => (await import("./startBrowserPanel.ts")).startBrowserPanel(),
};
