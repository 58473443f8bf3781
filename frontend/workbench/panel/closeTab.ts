import type { WorkbenchTab } from "../../../shared/browserPanel.ts";
import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { askAboutUnsaved } from "../preview/askAboutUnsaved.ts";
import { allUnsavedWork } from "../preview/unsavedWork.ts";
import { unsavedFilesOf } from "./shownFileOf.ts";

/** Closes a tab. If unsaved edits would be lost, the user is asked before. */
export async function closeTab(tab: WorkbenchTab): Promise<void> {
  const { workbenchTabs } = useBrowserPanelStore.getState().snapshot;
  // A file that also has a tab of its own stays open there, so its edits are not lost.
  const staying = workbenchTabs.filter(
    (other) => other.id !== tab.id && other.type === "file" && !other.isExplorer,
  );
  const unsaved = Object.keys(allUnsavedWork());
  const kept = new Set(staying.flatMap((other) => unsavedFilesOf(other, unsaved)));
  const going = unsavedFilesOf(tab, unsaved).filter((path) => !kept.has(path));
  if (going.length > 0 && !(await askAboutUnsaved(going))) return;
  command(({ closeWorkbenchTab }) => closeWorkbenchTab(tab.id));
}
