// Brings a fresh machine to the point where the program can run. Plain JavaScript for the Node that
// happens to be installed: everything else runs on the project's own Node, which this installs.
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
const windows = process.platform === "win32";

/** The project's own Node, whatever the shell that started us uses. */
export const nodeProgram = join(root, "node_modules", "node", "bin", windows ? "node.exe" : "node");

/** Where Node keeps the host's compiled code; without it every start begins with a compiler. */
export const compileCache = join(root, ".cache", "compiled");

export function say(text) {
  process.stderr.write(`${text}\n`);
}

export function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: "inherit", shell: false, ...options });
  return result.status ?? 1;
}

/** Runs a tool of node_modules on the project's own Node. */
export function runTool(entry, args, options = {}) {
  return run(nodeProgram, [join(root, "node_modules", entry), ...args], options);
}

/** Whether npm's own list of what it installed agrees with the lock file. */
function isInstalled() {
  const packagesOf = (path) => JSON.parse(readFileSync(join(root, path), "utf8")).packages;
  try {
    const installed = packagesOf("node_modules/.package-lock.json");
    const wanted = Object.entries(packagesOf("package-lock.json"));
    return (
      existsSync(nodeProgram) &&
      // Optional packages are those of other platforms.
      wanted.every(
        ([path, { version, optional }]) => !path || optional || installed[path]?.version === version,
      )
    );
  } catch {
    return false;
  }
}

/**
 * Windows deletes no program that runs, and npm runs this script with the Node that `npm ci` has to delete. But a
 * running program can be renamed. Gives its new place.
 */
function moveNodeAway() {
  const cache = join(root, ".cache");
  mkdirSync(cache, { recursive: true });
  for (const name of readdirSync(cache)) {
    if (!name.startsWith("node-")) continue;
    try {
      rmSync(join(cache, name));
    } catch {
      // This copy of Node still runs.
    }
  }
  const moved = join(cache, `node-${process.pid}.exe`);
  renameSync(nodeProgram, moved);
  return moved;
}

export function ensureDependencies(runOptions = {}) {
  if (isInstalled()) return;
  say("Installing the program's packages (npm ci); the first time takes a minute …");
  const npm = process.env.npm_execpath;
  const args = ["ci", "--prefer-offline", "--no-audit", "--no-fund", "--loglevel=error"];
  const movedNode = windows && existsSync(nodeProgram) ? moveNodeAway() : undefined;
  const status = npm
    ? run(movedNode ?? process.execPath, [npm, ...args], runOptions)
    : run(windows ? "npm.cmd" : "npm", args, { ...runOptions, shell: windows });
  // npm has refused before it has deleted anything.
  if (movedNode && existsSync(dirname(nodeProgram)) && !existsSync(nodeProgram))
    renameSync(movedNode, nodeProgram);
  if (status !== 0 || !isInstalled()) {
    say("The packages could not be installed. Check the network and the messages above, then try again.");
    process.exit(1);
  }
}
