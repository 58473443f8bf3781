import type { WorkbenchTab } from "../../../shared/browserPanel.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";

/** Asks before edits are lost. */
export async function closeTab(tab: WorkbenchTab): Promise<void> {
  if (tab.type === "file" && tab.dirty) {
    const { unsavedTitle, unsavedMessage, discard } = getTexts(workbenchTexts).workbench;
    const isConfirmed = await requestFrontendConfirmation({
      title: unsavedTitle,
      message: format(unsavedMessage, { title: tab.title }),
      confirmText: discard,
      variant: "danger",
    });
    if (!isConfirmed) return;
  }
  command(({ closeWorkbenchTab }) => closeWorkbenchTab(tab.id));
}
