import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { withinLimit } from "../../desktop/system/withinLimit.ts";
import { type MovedFolder, movedFolderChanges, setMovedFolders } from "../../runtime/files/movedFolders.ts";
import type { TextChange } from "../../shared/bridge.ts";
import { isRecord } from "../../shared/isRecord.ts";
import { recordOf } from "../../shared/looseValues.ts";
import { log } from "../log.ts";
import { isInside } from "./isInside.ts";
import { readJsonFile } from "./jsonFiles.ts";
import { PrivateJsonFile } from "./PrivateJsonFile.ts";
import type { UserDataPathPolicy } from "./UserDataPathPolicy.ts";

const PATIENCE_MS = 2000;

/** Where the user's files lie, or have lain. */
interface Places {
  home: string;
  data: string;
}

/**
 * Has stored paths read as those of today when the user's files have been copied to another computer or account. A folder
 * that can still be read there is left alone, and looked for again at the next start.
 */
export async function followMovedFolders(paths: UserDataPathPolicy): Promise<TextChange[]> {
  const today: Places = { home: dirname(paths.homeStateDirectory()), data: paths.resolve() };
  try {
    const file = new PrivateJsonFile(join(today.data, "places.json"));
    const noted = (await file.read()).places;
    const known = Array.isArray(noted) ? noted.filter(isPlaces) : await placesInRecords(today);
    const former = known.filter(({ home, data }) => home !== today.home || data !== today.data);
    if (former.length > 0) setMovedFolders(await movedFolders(former, today));
    if (!Array.isArray(noted) || former.length === known.length) {
      await file.change(() => ({ places: [...former, today] }));
    }
  } catch (error) {
    log("storage", "Where the user's files have lain before cannot be read:", error);
  }
  return movedFolderChanges();
}

async function movedFolders(former: Places[], today: Places): Promise<MovedFolder[]> {
  const moved = new Map<string, string>();
  for (const { home, data } of former) {
    moved.set(data, today.data).set(join(home, ".tavo"), join(today.home, ".tavo")).set(home, today.home);
  }
  const folders = [...moved].map(([from, to]) => ({ from, to }));
  const areGone = await Promise.all(folders.map(({ from, to }) => !isInside(from, to) && isGone(from)));
  return folders.filter((_, index) => areGone[index]);
}

/** Gone is also what belongs to another account now. A drive that does not answer may be back soon. */
async function isGone(folder: string): Promise<boolean> {
  try {
    await withinLimit(readdir(folder), PATIENCE_MS, "No answer");
    return false;
  } catch (error) {
    return ["ENOENT", "ENOTDIR", "EACCES", "EPERM"].includes((error as NodeJS.ErrnoException).code ?? "");
  }
}

/**
 * For data of a version that noted no places. A conversation's own folder below another home has come from there when it
 * lies below this one now; those of conversations that others have sent do not.
 */
async function placesInRecords(today: Places): Promise<Places[]> {
  const index = await readJsonFile(join(today.data, "conversations", "index.json")).catch(() => undefined);
  const homes = new Set([today.home]);
  for (const entry of Object.values(recordOf(recordOf(index).entries))) {
    const [, home, folder] =
      /^(.+)[\\/]\.tavo[\\/]workspace[\\/]([\d-]+)$/.exec(String(recordOf(entry).workspacePath)) ?? [];
    if (!home || !folder || homes.has(home)) continue;
    if (existsSync(join(today.home, ".tavo", "workspace", folder))) homes.add(home);
  }
  homes.delete(today.home);
  const isBelowHome = isInside(today.home, today.data);
  return [...homes].map((home) => ({
    home,
    data: isBelowHome ? home + today.data.slice(today.home.length) : today.data,
  }));
}

function isPlaces(value: unknown): value is Places {
  return isRecord(value) && typeof value.home === "string" && typeof value.data === "string";
}
