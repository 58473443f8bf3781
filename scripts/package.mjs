// npm run package: writes the program as a folder that runs without further set-up, and the feed from which installed
// versions update themselves.
import { spawnSync } from "node:child_process";
import { createPrivateKey, createPublicKey } from "node:crypto";
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { writeFeed } from "./package/feed.mjs";
import { writeLauncher } from "./package/launcher.mjs";
import { writeVersionFolder } from "./package/versionFolder.mjs";
import { buildPages } from "./pages.mjs";
import { ensureDependencies, root, say } from "./setup.mjs";

const USAGE =
  "npm run package -- --out=DIR [--edition=foreign_trade|domestic_trade] [--pre-install=DIR] [--feed=URL --key=FILE [--notes=FILE]] [--for-tests]";

function refuse(reason) {
  say(`${reason}\n${USAGE}`);
  process.exit(1);
}

const text = { type: "string" };
const { values: options } = parseArgs({
  options: {
    out: text,
    edition: { ...text, default: "foreign_trade" },
    "pre-install": text,
    feed: text,
    key: text,
    notes: text,
    "for-tests": { type: "boolean", default: false },
    // A folder of pages that are already built, to save the time of building them.
    pages: text,
  },
});
// Resolves a path against the folder in which the user called npm. npm itself runs scripts in the project's folder.
const pathOf = (given) => given && resolve(process.env.INIT_CWD ?? ".", given);

if (!options.out) refuse("--out is missing.");
if (!["foreign_trade", "domestic_trade"].includes(options.edition)) refuse("There is no such edition.");
if (Boolean(options.feed) !== Boolean(options.key)) refuse("--feed and --key go together.");
if (options.feed && !/^(https:\/\/|http:\/\/127\.0\.0\.1[:/])/.test(options.feed)) {
  refuse("The program asks a feed only over https, or over http on 127.0.0.1.");
}
const key = options.key && createPrivateKey(readFileSync(pathOf(options.key)));
if (key && key.asymmetricKeyType !== "ed25519") refuse("The key is no Ed25519 key.");
const releaseNotes = options.notes && readFileSync(pathOf(options.notes), "utf8");
const program = join(pathOf(options.out), "TavoAgent");
if (existsSync(program)) refuse(`${program} exists already.`);

let pages = pathOf(options.pages);
const ownPages = join(root, ".cache", `package-${process.pid}`);
if (!pages) {
  ensureDependencies();
  say("Building the pages …");
  if (buildPages(ownPages, ["--sourcemap=hidden"]) !== 0) process.exit(1);
  pages = ownPages;
}

/**
 * Collects the services' addresses from the environment variables that a run from the sources would use, so that they
 * become part of the build.
 */
function servicesOfEnvironment() {
  const services = {};
  for (const [variable, address] of Object.entries(process.env)) {
    const name = /^TAVOAGENT_(\w+)_BASE_URL$/.exec(variable)?.[1].toLowerCase();
    if (name) services[name.replace(/_(\w)/g, (_, letter) => letter.toUpperCase())] = address;
  }
  return services;
}

/** Returns undefined if the sources are not in a Git repository. */
function commitOfSources() {
  const { stdout } = spawnSync("git", ["rev-parse", "HEAD"], { cwd: root, encoding: "utf8" });
  return stdout?.trim() || undefined;
}

const { version } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
const forTests = options["for-tests"];
const folder = join(program, "versions", version);
mkdirSync(folder, { recursive: true });
writeVersionFolder(folder, {
  pages,
  preInstall: pathOf(options["pre-install"]),
  stamp: {
    edition: options.edition,
    forTests,
    commit: commitOfSources(),
    updateKey: key && createPublicKey(key).export({ type: "spki", format: "pem" }),
    services: { ...servicesOfEnvironment(), updates: options.feed },
    defaultAdvisor: process.env.TAVOAGENT_DEFAULT_ADVISOR,
  },
});
if (pages === ownPages) {
  // Source maps translate the lines in a user's log to lines of the sources. They stay with the maker.
  const isFolderOrMap = (path) => path.endsWith(".map") || statSync(path).isDirectory();
  cpSync(join(ownPages, "assets"), join(pathOf(options.out), "source-maps", version), {
    recursive: true,
    filter: isFolderOrMap,
  });
  rmSync(ownPages, { recursive: true, force: true });
}
writeFileSync(join(program, "current"), `${version}\n`);
writeLauncher(program);
say(`The program: ${program}`);

if (key) {
  const feed = join(pathOf(options.out), "feed");
  await writeFeed(feed, { folder, version, key, releaseNotes, packsFast: forTests });
  say(`The feed: ${feed}`);
}
