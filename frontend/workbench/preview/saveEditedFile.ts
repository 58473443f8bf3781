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
 * Writes a file that the user has edited. If the file has changed on disk since the edits began, the user is asked
 * first, and a copy of the file is kept. Gives the new version, or nothing when he prefers what is on disk. Throws if
 * the file cannot be written.
 */
export async function saveEditedFile(
  path: string,
  base: FileVersion,
  content: string | Uint8Array,
): Promise<FileVersion | undefined> {
  const isEdited = unsavedWorkOf(path) !== undefined;
  // Nothing if the file is gone. Then there is nothing to overwrite, and the user need not be asked.
  const present = await presentVersion(path);
  // A slow drive may take long to answer, and the user may have given up his changes meanwhile.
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
    // The user's work is saved even if no copy of the old file can be kept, for example on a full disk.
    await keepFormerFile(path).catch((error) => log.warn("No copy was kept", error));
  }
  await (typeof content === "string" ? writeTextFile(path, content) : writeFile(path, content));
  // The file is saved, even if its version cannot be read now. The next check then takes the file for changed.
  const version = await readVersion(path).catch(() => ({ size: 0, mtime: "" }));
  await noteContent(path, version, content);
  return version;
}

/** Tells the user why a save has failed, unless he has given up his changes meanwhile. */
export function showFailedSave(path: string, error: unknown): void {
  if (unsavedWorkOf(path)) showFailure(getTexts(panelTexts).save.failed, error);
}
