import type { BrowserPanelFailure } from "../../../shared/browserPanel.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { useBrowserPanelStore } from "../browserPanelStore.ts";
import { noticeText } from "./tabLabels.ts";

type PanelStore = ReturnType<typeof useBrowserPanelStore.getState>;

/** Carries out what the user has asked for in the panel, and tells him if it fails. */
export function command(work: (panel: PanelStore) => Promise<unknown>): void {
  work(useBrowserPanelStore.getState()).catch((error) => {
    // If a page could not be loaded, its tab shows the failure already.
    const isShown = Object.values(useBrowserPanelStore.getState().snapshotsBySession)
      .flatMap(({ tabs }) => tabs)
      .some(({ loadError }) => loadError?.description === error.message);
    if (!isShown) showPanelFailure(error);
  });
}

export function showPanelFailure(failure: BrowserPanelFailure): void {
  const { panel } = getTexts(browserTexts);
  if ("download" in failure) showFailure(panel.downloadFailed, failure.download);
  else showFailure(panel.actionFailed, noticeText(failure.message));
}
