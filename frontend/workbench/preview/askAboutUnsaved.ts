import { baseName } from "../../../shared/fileNames.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, getI18n, getTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { saveEditedFile, showFailedSave } from "./saveEditedFile.ts";
import { saveText } from "./saveText.ts";
import { dropUnsavedWork, unsavedWorkOf } from "./unsavedWork.ts";

/**
 * Asks the user whether to save his changes to these files or to give them up. False if he does neither, or if a file
 * could not be saved.
 */
export async function askAboutUnsaved(paths: readonly string[]): Promise<boolean> {
  const { unsavedTitle, unsavedMessage, discard } = getTexts(workbenchTexts).workbench;
  let isToBeSaved = false;
  const isDiscarded = await requestFrontendConfirmation({
    title: unsavedTitle,
    message: format(unsavedMessage, { names: paths.map(baseName).join("\n") }),
    confirmText: discard,
    variant: "danger",
    alternative: {
      text: getI18n().common.save,
      choose: () => {
        isToBeSaved = true;
      },
    },
  });
  if (isDiscarded) for (const path of paths) dropUnsavedWork(path);
  if (!isToBeSaved) return isDiscarded;
  // One after another: each may ask whether to write over a file that has changed on the disk.
  for (const path of paths) await saveWork(path);
  return paths.every((path) => !unsavedWorkOf(path));
}

async function saveWork(path: string): Promise<void> {
  const work = unsavedWorkOf(path);
  try {
    const { draft } = work ?? {};
    if (draft instanceof Uint8Array) {
      // A workbook with changes from the program's last run. It has not been opened since, so no editor could save it:
      // `draft` is the whole file with the changes.
      const base = work?.base ?? { size: 0, mtime: "" };
      const version = await saveEditedFile(path, base, draft);
      if (version) dropUnsavedWork(path);
    } else if (isOpenDocument(draft)) await draft.save();
    else await saveText(path);
  } catch (error) {
    showFailedSave(path, error);
  }
}

function isOpenDocument(draft: unknown): draft is { save(): Promise<unknown> } {
  return typeof (draft as { save?: unknown } | undefined)?.save === "function";
}
