import { accessSync, constants, realpathSync } from "node:fs";
import { delimiter, join } from "node:path";

type Environment = Record<string, string | undefined>;

const linuxNames = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
  "brave-browser",
];
const macApplications = ["Google Chrome", "Microsoft Edge", "Chromium", "Brave Browser"];
// Edge comes first, because it is part of Windows.
const windowsPrograms = [
  "Microsoft\\Edge\\Application\\msedge.exe",
  "Google\\Chrome\\Application\\chrome.exe",
  "Chromium\\Application\\chrome.exe",
  "BraveSoftware\\Brave-Browser\\Application\\brave.exe",
];

/** All paths where a Chromium-based browser may be installed, the most likely first. */
export function browserCandidates(platform: NodeJS.Platform, env: Environment): string[] {
  if (env.TAVOAGENT_BROWSER) return [env.TAVOAGENT_BROWSER];
  if (platform === "win32") {
    const roots = [env["ProgramFiles(x86)"], env.ProgramFiles, env.LOCALAPPDATA].filter((root) => root);
    return windowsPrograms.flatMap((program) => roots.map((root) => `${root}\\${program}`));
  }
  if (platform === "darwin") {
    const roots = ["/Applications", `${env.HOME}/Applications`];
    return macApplications.flatMap((name) =>
      roots.map((root) => `${root}/${name}.app/Contents/MacOS/${name}`),
    );
  }
  const folders = (env.PATH ?? "").split(delimiter).filter((folder) => folder);
  return linuxNames.flatMap((name) => folders.map((folder) => join(folder, name)));
}

/** The installed browsers. One that can be reached through several links is listed once. */
export function findBrowsers(): string[] {
  const found = new Map<string, string>();
  for (const path of browserCandidates(process.platform, process.env)) {
    try {
      accessSync(path, constants.X_OK);
      const program = realpathSync(path);
      if (!found.has(program)) found.set(program, path);
    } catch {
      // No browser is installed at this path.
    }
  }
  return [...found.values()];
}

export const findBrowser = (): string | undefined => findBrowsers()[0];
