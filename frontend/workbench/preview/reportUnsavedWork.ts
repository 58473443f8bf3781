import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { unsavedFilesOf } from "../panel/shownFileOf.ts";
import { allUnsavedWork, onUnsavedWork } from "./unsavedWork.ts";

const log = createLogger("preview");

/** Keeps the host's marks of the file tabs true. After a crash they tell of work that went with the page. */
export function reportUnsavedWork(): Stop {
  const underway = new Set<string>();
  const mark = async (tabId: string, isDirty: boolean) => {
    if (underway.has(tabId)) return;
    underway.add(tabId);
    try {
      await useBrowserPanelStore.getState().setFileDirty(tabId, isDirty);
      underway.delete(tabId);
      // The file may have been saved or changed again meanwhile.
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
