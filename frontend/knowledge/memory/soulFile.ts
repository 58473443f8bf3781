import { SOUL_FILE_NAME } from "../../../shared/persona.ts";
import { exists, mkdir, readTextFile, writeTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";

/** Short, because the user may also edit the file by hand. */
const SOUL_CACHE_TTL_MS = 3_000;

let cached: { text: string; until: number } | undefined;
/** The latest write; never rejects. Writes run one after another, and a read waits for them. */
let written: Promise<unknown> = Promise.resolve();

// Keeps the page open until the last change is written: the editor may be closed already.
onFlush(() => written);

/** The whole persona text; empty if there is no file. Rejects if the file cannot be read. */
export async function loadSoul(): Promise<string> {
  await written;
  if (cached && Date.now() < cached.until) return cached.text;
  const path = `${await soulFolder()}/${SOUL_FILE_NAME}`;
  return remember((await exists(path)) ? (await readTextFile(path)).trim() : "");
}

export function saveSoul(text: string): Promise<void> {
  const write = written.then(async () => {
    const folder = await soulFolder();
    // If the folder is still missing, the write below fails and reports it.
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
