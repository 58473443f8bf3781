import { provideToRuns } from "../run/runSources.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { startUnfolding } from "./panel/folding.ts";
import { startExtraTab } from "./panel/startExtraTab.ts";
import { keepWork, restoreWork } from "./preview/keptWork.ts";
import { reportUnsavedWork } from "./preview/reportUnsavedWork.ts";
import { showDeliverables } from "./preview/showDeliverables.ts";
import { allUnsavedWork } from "./preview/unsavedWork.ts";
import { startAuxChatLifecycle } from "./sideChat/startAuxChatLifecycle.ts";

export async function startWorkbench(): Promise<Stop | undefined> {
  if (!window.__TAVOAGENT_BROWSER__) return undefined;
  const stops = [
    startUnfolding(),
    startExtraTab(),
    showDeliverables(),
    keepWork(),
    provideToRuns({ unsavedFiles: () => Object.keys(allUnsavedWork()) }),
  ];
  await restoreWork();
  stops.push(reportUnsavedWork(), await startAuxChatLifecycle());
  return () => {
    for (const stop of stops) stop();
  };
}
