import { parseArgs } from "node:util";

export const DEFAULT_PORT = 21777;

export interface StartOptions {
  window: "visible" | "headless" | "none";
  apiPort: number;
  /** Folder of the built pages. */
  pages: string;
  /** Lets a test attach to the main window. Whoever reaches this port controls the program. */
  windowDebugPort: number | undefined;
}

/** The switches besides `--window` serve development and tests: an installed build ignores them. */
export function readStartOptions(args: string[], installed: boolean, defaultPages: string): StartOptions {
  const { values } = parseArgs({
    args,
    strict: false,
    options: {
      window: { type: "string" },
      "api-port": { type: "string" },
      "window-debug-port": { type: "string" },
      pages: { type: "string" },
    },
  });
  const window = values.window === "none" || values.window === "headless" ? values.window : "visible";
  const development = installed ? {} : values;
  const number = (value: unknown) => (typeof value === "string" && value !== "" ? Number(value) : undefined);
  return {
    window,
    apiPort: number(development["api-port"]) ?? DEFAULT_PORT,
    pages: typeof development.pages === "string" ? development.pages : defaultPages,
    windowDebugPort: number(development["window-debug-port"]),
  };
}
