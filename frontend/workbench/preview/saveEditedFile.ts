import { baseName } from "../../../shared/fileNames.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { keepFormerFile, writeFile, writeTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { type FileVersion, presentVersion, readVersion } from "./fileVersion.ts";
import { holdsSame, noteContent } from "./knownContents.ts";
import { unsavedWorkOf } from "./unsavedWork.ts";

const log = createLogger("preview");

/**
 * Writes a file that the user has edited. If it no longer holds what the edits began from, the user is asked first, and a
 * copy of it is kept.
 * Gives the file's new version, or nothing when he would rather keep what is on disk. A failed write rejects.
 */
export async function saveEditedFile(
  path: string,
  base: FileVersion,
  content: string | Uint8Array,
): Promise<FileVersion | undefined> {
  const isEdited = unsavedWorkOf(path) !== undefined;
  // A file that is gone takes nothing with it when it is written again.
  const present = await presentVersion(path);
  // A drive can be long about it, and the user may have given up his changes meanwhile.
  if (isEdited && !unsavedWorkOf(path)) return undefined;
  if (present && !(await holdsSame(path, base, present))) {
    const { changedTitle, changedMessage, overwrite } = getTexts(panelTexts).save;
    const isConfirmed = await requestFrontendConfirmation({
      title: changedTitle,
      message: format(changedMessage, { name: baseName(path) }),
      confirmText: overwrite,
      variant: "danger",
    });
    if (!isConfirmed) return undefined;
    // On a full disk it is saved all the same.
    await keepFormerFile(path).catch((error) => log.warn("No copy was kept", error));
  }
  await (typeof content === "string" ? writeTextFile(path, content) : writeFile(path, content));
  // The text is saved, even when the version can't be read now. The next look then finds another version.
  const version = await readVersion(path).catch(() => ({ size: 0, mtime: "" }));
  await noteContent(path, version, content);
  return version;
}

/** Tells why a save has failed, unless nothing waits to be saved: the user has given it up meanwhile. */
export function showFailedSave(path: string, error: unknown): void {
  if (unsavedWorkOf(path)) showFailure(getTexts(panelTexts).save.failed, error);
}
