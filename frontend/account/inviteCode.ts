/*
 * Finds an invite code by trying places in a fixed order: the file in the user's .tavo folder, the
 * folders of older releases, then the file served with the app. The first code that is not empty
 * wins among the folders, and one found in an old folder is copied to the .tavo folder, where the
 * next start finds it first. The result is kept in memory for later calls.
 */
import { exists, mkdir, readTextFile, writeTextFile } from "../shell/desktopBridge/fileSystem.ts";
import { appDataDir, homeDir } from "../shell/desktopBridge/paths.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { contentLines } from "./contentLines.ts";

const log = createLogger("InviteCode");

const FILE_NAME = "invite_code.txt";

/**
 * Stays undefined until a source has answered. An empty string from the packaged file counts as an
 * answer and is kept, whereas a failed load leaves it undefined, so the next call searches again.
 */
let remembered: string | undefined;

/** The code of the sales representative who set this computer up; empty when there is none. Never fails. */
export async function getInviteCode(): Promise<string> {
  remembered ??= (await readFromDisk().catch(() => undefined)) ?? (await readPackaged());
  return remembered ?? "";
}

async function readFromDisk(): Promise<string | undefined> {
  // Forward slashes throughout let the drive pattern match and make equal folders compare as equal
  // in legacyFolders.
  const home = (await homeDir()).replaceAll("\\", "/");
  const folder = `${home}/.tavo`;
  const canonical = await tryReadInviteCode(folder);
  // An empty string means a missing file or one without a code; both lead on to the older folders.
  if (canonical) return canonical;
  for (const legacy of legacyFolders(home, await appDataDir().catch(() => undefined))) {
    const code = await tryReadInviteCode(legacy);
    if (!code) continue;
    await migrateInviteCodeToCanonical(folder, code);
    return code;
  }
  return undefined;
}

/** The folders in which older releases and their installers stored `invite_code.txt`. */
export function legacyFolders(home: string, dataFolder: string | undefined): string[] {
  // "C:/Users/me" gives "C:", which adds the two Windows folders. "/home/me" gives undefined, and
  // they are left out.
  const drive = /^[a-z]:(?=\/)/i.exec(home)?.[0];
  const folders = [
    ...(dataFolder ? [dataFolder.replaceAll("\\", "/").replace(/\/$/, "")] : []),
    ...(drive ? [`${home}/AppData/Roaming/tavoagent`, `${drive}/ProgramData/tavoagent`] : []),
  ];
  // The app's data folder can be the same as the one under AppData/Roaming; the set keeps it from
  // being read twice.
  return [...new Set(folders)];
}

async function tryReadInviteCode(folder: string): Promise<string> {
  const path = `${folder}/${FILE_NAME}`;
  return (await exists(path)) ? parseInviteCode(await readTextFile(path)) : "";
}

async function migrateInviteCodeToCanonical(folder: string, code: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true });
    // The old file is left in place, so a failed write costs nothing but another search.
    await writeTextFile(`${folder}/${FILE_NAME}`, `${code}\n`);
  } catch (error) {
    // Nothing is lost: the next start finds the file in the old folder again.
    log.warn(`Failed to move ${FILE_NAME}`, error);
  }
}

async function readPackaged(): Promise<string | undefined> {
  try {
    const response = await fetch(`/agent/${FILE_NAME}`);
    if (response.ok) return parseInviteCode(await response.text());
    log.warn("invite_code.txt not found or not readable");
  } catch (error) {
    log.warn("Failed to load invite_code.txt", error);
  }
  return undefined;
}

function parseInviteCode(text: string): string {
  return contentLines(text)[0] ?? "";
}
