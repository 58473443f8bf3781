import { SOUL_FILE_NAME } from "../../../shared/persona.ts";
import { exists, mkdir, readTextFile, writeTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";

/** Short: the file may be edited by hand too. */
const SOUL_CACHE_TTL_MS = 3_000;

let cached: { text: string; until: number } | undefined;
/** The latest write; it never fails. They run in order, and a read waits for them. */
let written: Promise<unknown> = Promise.resolve();

// The section may have left with its last change still on the way.
onFlush(() => written);

/** The whole persona text; the empty one without a file. Fails when the file cannot be read. */
export async function loadSoul(): Promise<string> {
  await written;
  if (cached && Date.now() < cached.until) return cached.text;
  const path = `${await soulFolder()}/${SOUL_FILE_NAME}`;
  return remember((await exists(path)) ? (await readTextFile(path)).trim() : "");
}

export function saveSoul(text: string): Promise<void> {
  const write = written.then(async () => {
    const folder = await soulFolder();
    // If this matters, the write tells.
    await mkdir(folder, { recursive: true }).catch(() => {});
    const trimmed = text.trim();
    await writeTextFile(`${folder}/${SOUL_FILE_NAME}`, trimmed && `${trimmed}\n`);
    remember(trimmed);
  });
  written = write.catch(() => {});
  return write;
}

function remember(text: string): string {
  cached = { text, until: Date.now() + SOUL_CACHE_TTL_MS };
  return text;
}

async function soulFolder(): Promise<string> {
  return `${await homeDir()}/.tavo`;
}
