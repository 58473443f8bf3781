import { resolve } from "node:path";
import { findWritableFile, replaceFile } from "../../../runtime/files/atomicFile.ts";
import { exists } from "../../../runtime/files/exists.ts";
import { refuseUnsaved } from "../../../runtime/files/refuseUnsaved.ts";

/** For commands of the agent: writes a file, unless the user has unsaved changes in it. */
export async function placeFile(path: string, bytes: Uint8Array): Promise<void> {
  const refusal = await refuseUnsaved([path]);
  if (refusal) throw new Error(refusal);
  const { target, mode } = (await exists(path))
    ? await findWritableFile(path)
    : { target: resolve(path), mode: undefined };
  await replaceFile(target, bytes, mode);
}
