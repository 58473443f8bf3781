import { join } from "node:path";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import type { OutputManifest } from "../../../shared/conversationFiles.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { keepDamagedFile, readJsonFile } from "../../storage/jsonFiles.ts";

/** Reads the list of a conversation's captured files. Throws a `SyntaxError` if the file holds anything else. */
export async function readManifest(outputs: string): Promise<OutputManifest> {
  const manifest = await readJsonFile(pathIn(outputs));
  if (manifest === undefined) return { version: 1, entries: {} };
  if (isRecord(manifest) && manifest.version === 1 && isRecord(manifest.entries)) {
    return manifest as unknown as OutputManifest;
  }
  throw new SyntaxError("This is no outputs manifest");
}

/** Calls `change` with the entries, and stores them if it returns true. Calls for one conversation must not overlap. */
export async function updateManifest(
  outputs: string,
  change: (entries: OutputManifest["entries"]) => Promise<boolean>,
): Promise<void> {
  let isDamaged = false;
  const manifest = await readManifest(outputs).catch((error): OutputManifest => {
    if (!(error instanceof SyntaxError)) throw error;
    isDamaged = true;
    return { version: 1, entries: {} };
  });
  if (!(await change(manifest.entries))) return;
  if (isDamaged) await keepDamagedFile(pathIn(outputs));
  await replaceFile(pathIn(outputs), JSON.stringify(manifest, null, 2));
}

function pathIn(outputs: string): string {
  return join(outputs, "manifest.json");
}
