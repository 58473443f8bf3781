// Installs everything that the program needs to run on a new machine. Plain JavaScript, because this runs on whatever
// Node.js the user has. It installs the project's own Node.js, on which everything else runs.
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
const windows = process.platform === "win32";

/** The project's own Node.js, which may be another version than the one that runs this script. */
export const nodeProgram = join(root, "node_modules", "node", "bin", windows ? "node.exe" : "node");

/** Where Node.js caches the host's compiled code. Without it, every start would compile everything again. */
export const compileCache = join(root, ".cache", "compiled");

export function say(text) {
  process.stderr.write(`${text}\n`);
}

export function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: "inherit", shell: false, ...options });
  return result.status ?? 1;
}

/** Runs a tool from `node_modules` on the project's own Node.js. */
export function runTool(entry, args, options = {}) {
  return run(nodeProgram, [join(root, "node_modules", entry), ...args], options);
}

/** Compares npm's list of installed packages with the lock file. */
function isInstalled() {
  const packagesOf = (path) => JSON.parse(readFileSync(join(root, path), "utf8")).packages;
  try {
    const installed = packagesOf("node_modules/.package-lock.json");
    const wanted = Object.entries(packagesOf("package-lock.json"));
    return (
      existsSync(nodeProgram) &&
      // Optional packages may be missing, since they are for other platforms.
      wanted.every(
        ([path, { version, optional }]) => !path || optional || installed[path]?.version === version,
      )
    );
  } catch {
    return false;
  }
}

/**
 * Moves the project's Node.js out of `node_modules` and returns its new path. `npm ci` has to delete `node_modules`,
 * but also runs on this Node.js, and Windows can't delete a running program. It can rename one.
 */
function moveNodeAway() {
  const cache = join(root, ".cache");
  mkdirSync(cache, { recursive: true });
  for (const name of readdirSync(cache)) {
    if (!name.startsWith("node-")) continue;
    try {
      rmSync(join(cache, name));
    } catch {
      // This Node.js from an earlier installation is still running, so it can't be deleted yet.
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
  // npm has failed before deleting anything, so the project's Node.js goes back to its place.
  if (movedNode && existsSync(dirname(nodeProgram)) && !existsSync(nodeProgram))
    renameSync(movedNode, nodeProgram);
  if (status !== 0 || !isInstalled()) {
    say("The packages could not be installed. Check the network and the messages above, then try again.");
    process.exit(1);
  }
}
