import { getTexts } from "../../../shell/i18n/language.ts";
import { panelTexts } from "../../../shell/i18n/texts/panel.ts";
import { spreadsheetTexts } from "../../../shell/i18n/texts/spreadsheet.ts";
import { useToastStore } from "../../../shell/toasts/toastStore.ts";
import { handleOpenWithDefaultApp } from "../../preview/openOutside.ts";
import type { Refusal } from "./WorkbookEditorSession.ts";

/** The notice that is shown now. There is only one at a time, because users often try a refused command again. */
let shown = { id: "", about: "" };

export function tellRefusal(filePath: string, refusal: Refusal): void {
  const { refused } = getTexts(spreadsheetTexts);
  tell(filePath, refused[refusal], refusal === "structure" ? refused.structureMessage : undefined);
}

export function tellWhatIsNotSaved(filePath: string): void {
  const { othersNotSaved, othersNotSavedMessage } = getTexts(spreadsheetTexts);
  tell(filePath, othersNotSaved, othersNotSavedMessage);
}

/**
 * Shows a notice with a button that opens the file in its own program, such as Excel, where the user can do what this
 * editor refuses.
 */
function tell(filePath: string, title: string, message?: string): void {
  const { toasts, addToast, removeToast } = useToastStore.getState();
  const about = `${filePath} ${title}`;
  if (shown.about === about && toasts.some(({ id }) => id === shown.id)) return;
  const { openWithDefaultApp } = getTexts(panelTexts);
  removeToast(shown.id);
  const id = addToast({
    type: "warning",
    title,
    message,
    actions: [{ label: openWithDefaultApp, onClick: () => handleOpenWithDefaultApp(filePath) }],
  });
  shown = { id, about };
}
