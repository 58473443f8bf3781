import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { unsavedFilesOf } from "../panel/shownFileOf.ts";
import { allUnsavedWork, onUnsavedWork } from "./unsavedWork.ts";

const log = createLogger("preview");

/**
 * Tells the host which file tabs hold unsaved work, so that the agent opens nothing in front of them. After a crash the
 * host still has the marks of the former page, which are put right here.
 */
export function reportUnsavedWork(): Stop {
  const underway = new Set<string>();
  const mark = async (tabId: string, isDirty: boolean) => {
    if (underway.has(tabId)) return;
    underway.add(tabId);
    try {
      await useBrowserPanelStore.getState().setFileDirty(tabId, isDirty);
      underway.delete(tabId);
      // While the host was marking the tab, the file may have been saved or changed again.
      report();
    } catch (error) {
      underway.delete(tabId);
      log.warn("A tab's mark could not be set", error);
    }
  };
  const report = () => {
    for (const tab of useBrowserPanelStore.getState().snapshot.workbenchTabs) {
      if (tab.type !== "file") continue;
      const isDirty = unsavedFilesOf(tab, Object.keys(allUnsavedWork())).length > 0;
      if (isDirty !== tab.dirty) void mark(tab.id, isDirty);
    }
  };
  const stops = [onUnsavedWork(report), useBrowserPanelStore.subscribe(report)];
  report();
  return () => {
    for (const stop of stops) stop();
  };
}
