import type { WorkbenchTab } from "../../../shared/browserPanel.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { dropUnsavedWork, unsavedWorkOf } from "../preview/unsavedWork.ts";
import { shownFileOf } from "./shownFileOf.ts";

/** Asks before edits are lost. */
export async function closeTab(tab: WorkbenchTab): Promise<void> {
  const path = shownFileOf(tab);
  if (path && unsavedWorkOf(path)) {
    const { unsavedTitle, unsavedMessage, discard } = getTexts(workbenchTexts).workbench;
    const isConfirmed = await requestFrontendConfirmation({
      title: unsavedTitle,
      message: format(unsavedMessage, { title: baseName(path) }),
      confirmText: discard,
      variant: "danger",
    });
    if (!isConfirmed) return;
    dropUnsavedWork(path);
  }
  command(({ closeWorkbenchTab }) => closeWorkbenchTab(tab.id));
}
