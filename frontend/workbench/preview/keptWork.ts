import { once } from "../../../shared/once.ts";
import { fromBase64, toBase64 } from "../../shell/base64.ts";
import {
  exists,
  mkdir,
  readDir,
  readTextFile,
  remove,
  writeTextFile,
} from "../../shell/desktopBridge/fileSystem.ts";
import { appDataDir } from "../../shell/desktopBridge/paths.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import type { FileVersion } from "./fileVersion.ts";
import { getRendererType, isTextType } from "./rendererType.ts";
import { keepText, readDraft } from "./textDraft.ts";
import { allUnsavedWork, keepUnsavedWork, onUnsavedWork, type UnsavedWork } from "./unsavedWork.ts";

const log = createLogger("preview");

/** Writing a large workbook takes a slow computer some seconds. */
const LONGEST_KEEPING_MS = 9000;

/** One file of our folder. */
interface KeptWork {
  path: string;
  base: FileVersion;
  /** The file as a save would have left it, in base64. */
  content: string;
}

/** By the path of the user's file, where its work lies. */
const places = new Map<string, string>();

const keptFolder = async () => `${await appDataDir()}/unsaved-edits`;

/** Keeps what the user has not saved when the page goes, and forgets what he has saved or given up since. */
export function keepWork(): Stop {
  const stops = [
    onFlush(async () => {
      const works = Object.entries(allUnsavedWork());
      if (works.length === 0) return;
      await mkdir(await keptFolder(), { recursive: true });
      // A text must not wait for a large workbook.
      await Promise.all(
        works.map(([path, work]) =>
          keep(path, work).catch((error) => log.error(`Edits could not be kept: ${path}`, error)),
        ),
      );
    }, LONGEST_KEEPING_MS),
    onUnsavedWork(() => {
      const works = allUnsavedWork();
      for (const path of places.keys()) if (!(path in works)) void forget(path);
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

async function keep(path: string, { base, toBytes }: UnsavedWork): Promise<void> {
  const bytes = await toBytes();
  if (!bytes) return forget(path);
  const place = places.get(path) ?? `${await keptFolder()}/${crypto.randomUUID()}.json`;
  places.set(path, place);
  const work: KeptWork = { path, base, content: toBase64(bytes) };
  await writeTextFile(place, JSON.stringify(work));
}

async function forget(path: string): Promise<void> {
  const place = places.get(path);
  places.delete(path);
  if (place) await remove(place).catch((error) => log.warn("Kept edits could not be removed", error));
}

/** Brings back what was kept, before any file is shown. Never fails. */
export const restoreWork = once(async (): Promise<void> => {
  try {
    const folder = await keptFolder();
    if (!(await exists(folder))) return;
    const entries = await readDir(folder);
    await Promise.all(
      entries.map(({ path }) =>
        restore(path).catch((error) => log.warn(`Kept edits could not be read: ${path}`, error)),
      ),
    );
  } catch (error) {
    log.warn("Kept edits could not be looked for", error);
  }
});

async function restore(place: string): Promise<void> {
  const { path, base, content }: KeptWork = JSON.parse(await readTextFile(place));
  const bytes = fromBase64(content);
  places.set(path, place);
  if (isTextType(getRendererType(path))) keepText(path, base, readDraft(bytes));
  else keepUnsavedWork<Uint8Array>(path, { base, draft: bytes, toBytes: async () => bytes });
}
