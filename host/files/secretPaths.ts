import { readlink } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { isMissing } from "../../runtime/files/atomicFile.ts";
import { findRealPath } from "../../runtime/files/findRealPath.ts";
import { absolutePath } from "../../runtime/tools/paths.ts";
import { composed } from "../../shared/composed.ts";
import { RECEIVED_FILES } from "../../shared/im.ts";
import type { RunRights } from "../../shared/runRights.ts";
import { UserDataPathPolicy } from "../storage/UserDataPathPolicy.ts";

export interface Workplace {
  /** Where the run works, and relative paths begin. */
  workspacePath: string;
  /** What the user has laid out for strangers to read, where they work elsewhere. */
  materials?: string | undefined;
}

const dataFolder = new UserDataPathPolicy().resolve();

/** A folder covers everything below it; "*" stands for any part of a name. */
const SECRET_PATH_PATTERNS = [
  // Keys and tokens of command-line programs
  "~/.ssh",
  "~/.gnupg",
  "~/.password-store",
  "~/.aws",
  "~/.azure",
  "~/.kube",
  "~/.config/gcloud",
  "~/.config/gh",
  "~/.config/git/credentials",
  "~/.docker/config.json",
  "~/.git-credentials",
  "~/.netrc",
  "~/_netrc",
  "~/.npmrc",
  "~/.pypirc",
  "~/.pgpass",
  "~/.my.cnf",
  // The system's own stores
  "/etc/shadow*",
  "/etc/gshadow*",
  "/etc/ssh/ssh_host_*_key",
  "~/.local/share/keyrings",
  "~/.local/share/kwalletd",
  "~/Library/Keychains",
  "~/AppData/*/Microsoft/Credentials",
  "~/AppData/*/Microsoft/Protect",
  "~/AppData/*/Microsoft/Vault",
  // Passwords and sessions kept by browsers and mail programs
  ...[
    "~/.config/google-chrome",
    "~/.config/chromium",
    "~/.config/microsoft-edge",
    "~/.config/BraveSoftware/Brave-Browser",
    "~/.config/vivaldi",
    "~/.config/opera",
    "~/Library/Application Support/Google/Chrome",
    "~/Library/Application Support/Microsoft Edge",
    "~/Library/Application Support/BraveSoftware/Brave-Browser",
    "~/Library/Application Support/Vivaldi",
    "~/Library/Application Support/com.operasoftware.Opera",
    "~/AppData/Local/Google/Chrome/User Data",
    "~/AppData/Local/Microsoft/Edge/User Data",
    "~/AppData/Local/BraveSoftware/Brave-Browser/User Data",
    "~/AppData/Local/Vivaldi/User Data",
    // Opera had its only profile in the upper folder once.
    "~/AppData/Roaming/Opera Software",
    "~/AppData/Roaming/Opera Software/*",
    "~/AppData/Roaming/360se6/User Data",
    "~/AppData/Local/360Chrome*/Chrome/User Data",
    "~/AppData/Local/Tencent/QQBrowser/User Data",
  ].flatMap((profiles) => [`${profiles}/*/Login Data*`, `${profiles}/*/Cookies*`, `${profiles}/*/Network`]),
  ...[
    "~/.mozilla/firefox",
    "~/Library/Application Support/Firefox/Profiles",
    "~/AppData/Roaming/Mozilla/Firefox/Profiles",
    "~/.thunderbird",
    "~/Library/Thunderbird/Profiles",
    "~/AppData/Roaming/Thunderbird/Profiles",
  ].flatMap((profiles) => [`${profiles}/*/logins*`, `${profiles}/*/key*.db`, `${profiles}/*/cookies*`]),
  // Ours
  "~/.tavo/agent-runtime/auth.json*",
  "~/.tavo/agent-runtime/models.json*",
  join(dataFolder, "secrets.*"),
  // The logins of the browser tabs, and the address at which an outside program drives them
  join(dataFolder, "views", "profile"),
  join(dataFolder, "browser", "agent-browser.json"),
  // The same of the browser that stands in for them
  join(dataFolder, "browser", "tavo-profile"),
  join(dataFolder, ".agent-browser"),
];

const ignoresCase = process.platform === "win32" || process.platform === "darwin";

/** Gives the test for files of the workspace that hold secrets, whatever links and ".." lead to them. */
export function createSecretPathTest(workspacePath: string): (path: string) => Promise<boolean> {
  return createPathTest(workspacePath, secretPathExpression);
}

/**
 * Gives the test for what the program itself keeps in its data folder. Its settings change through their own tools,
 * which know whom to ask. Of conversations, the working folder and what was made there are open.
 */
export function createProgramFileTest(workspacePath: string): (path: string) => Promise<boolean> {
  return createPathTest(workspacePath, programFileExpression);
}

async function programFileExpression(): Promise<RegExp> {
  const places = (await withRealPaths([dataFolder], realPath)).map(asExpression).join("|");
  const open = `conversations/[^/]+/(workspace|outputs(?!/agent-session(/|$)))|${RECEIVED_FILES}`;
  return new RegExp(`^(${places})($|/(?!(${open})(/|$)))`, ignoresCase ? "i" : "");
}

/**
 * Gives the test for what strangers may not open: everything but their working folder, what the user has laid out for them,
 * and what people have sent over a chat platform, which they must name.
 */
export function createConfidedFileTest(workplace: Workplace): (path: string) => Promise<boolean> {
  return createPathTest(workplace.workspacePath, () => confidedExpression(workplace));
}

async function confidedExpression({ workspacePath, materials }: Workplace): Promise<RegExp> {
  const received = join(dataFolder, RECEIVED_FILES);
  const folders = materials === undefined ? [workspacePath] : [workspacePath, materials];
  // A drive's own folder is the only one that ends in a slash.
  const expressionsOf = async (paths: string[]) =>
    (await withRealPaths(paths, realPath)).map((path) => asExpression(path.replace(/\/$/, "")));
  const [own, sent] = await Promise.all([expressionsOf(folders), expressionsOf([received])]);
  return new RegExp(`^(?!(${own.join("|")})(/|$)|(${sent.join("|")})/)`, ignoresCase ? "i" : "");
}

/** Gives what finds the expression for files that no search of the run may read. */
export function closedFilesFor({
  rights,
  ...workplace
}: Workplace & { rights: RunRights }): () => Promise<RegExp> {
  if (rights.hearsMemory) return secretPathExpression;
  return async () => {
    const [secrets, confided] = await Promise.all([secretPathExpression(), confidedExpression(workplace)]);
    return new RegExp(`${secrets.source}|${confided.source}`, secrets.flags);
  };
}

function createPathTest(
  workspacePath: string,
  findExpression: () => Promise<RegExp>,
): (path: string) => Promise<boolean> {
  let found: Promise<RegExp> | undefined;
  return async function matches(path) {
    found ??= findExpression();
    // On some systems a backslash is part of a name, and so is a blank; a model may still mean a folder, or a slip.
    const spellings = [path, path.trim(), path.trim().replaceAll("\\", "/")].map((text) =>
      absolutePath(workspacePath, text),
    );
    const [expression, files] = await Promise.all([found, withRealPaths(spellings, realPath)]);
    return files.some((file) => expression.test(file));
  };
}

/** Fits the real path, with "/" on every system, of every file that holds secrets. */
async function secretPathExpression(): Promise<RegExp> {
  const places = SECRET_PATH_PATTERNS.map((pattern) => absolutePath("/", pattern));
  const paths = await withRealPaths(places, createPathFinder());
  // A colon begins the name of a stream of the same file on Windows.
  return new RegExp(`^(${paths.map(asExpression).join("|")})(?=[/:]|$)`, ignoresCase ? "i" : "");
}

function asExpression(pattern: string): string {
  return pattern.replace(/[.+?^${}()|[\]\\]/g, "\\$&").replaceAll("*", "[^/]*");
}

/** The paths as written and where they really lead, with "/" on every system. */
async function withRealPaths(paths: string[], find: (path: string) => Promise<string>): Promise<string[]> {
  const written = [...new Set(paths)];
  const all = new Set([...written, ...(await Promise.all(written.map(find)))]);
  return [...all].map((path) => composed(path).replaceAll("\\", "/"));
}

/** Also for files that are yet to be made. */
export function realPath(path: string): Promise<string> {
  return findRealPath(path).catch(() => createPathFinder()(path));
}

interface Place {
  path: string;
  exists: boolean;
}

/** For many paths, most of them of other systems: looks at each folder once, and for nothing below a missing one. */
function createPathFinder(): (path: string) => Promise<string> {
  const places = new Map<string, Promise<Place>>();

  function find(path: string): Promise<Place> {
    const place = places.get(path) ?? look(path);
    places.set(path, place);
    return place;
  }

  async function look(path: string): Promise<Place> {
    if (dirname(path) === path) return { path, exists: true };
    const folder = await find(dirname(path));
    const file = join(folder.path, basename(path));
    if (!folder.exists) return { path: file, exists: false };
    try {
      return { path: await findRealPath(file), exists: true };
    } catch (error) {
      // A folder that we may not list can still hold one that we may open.
      if (!isMissing(error)) return { path: file, exists: true };
      const link = await readlink(file).catch(() => undefined);
      return link === undefined ? { path: file, exists: false } : find(resolve(folder.path, link));
    }
  }

  return async (path) => (await find(path)).path;
}
