import type { BrowserTabState } from "../../../shared/browserPanel.ts";
import { DEFAULT_NEW_TAB_URL } from "../../../shared/browserPanel.ts";
import {
  LOAD_ERROR_TEXTS,
  NEW_TAB_TITLE,
  PAGE_STOPPED,
  readPanelNotice,
} from "../../../shared/browserTabTexts.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";

export function isBlank({ url }: BrowserTabState): boolean {
  return url === DEFAULT_NEW_TAB_URL;
}

export function tabTitle(tab: BrowserTabState): string {
  if (tab.loadError) return failureOf(tab.loadError).title;
  if (tab.title !== NEW_TAB_TITLE) return tab.title;
  // Until a page has sent its title, the tab shows the name of its site.
  return URL.parse(tab.url)?.host || getTexts(browserTexts).panel.newTab;
}

/** Turns the host's description of a load failure into a title and an explanation in the user's language. */
export function failureOf({ description }: { description: string }): { title: string; detail: string } {
  const { panel, loadErrors } = getTexts(browserTexts);
  if (description.startsWith(PAGE_STOPPED)) {
    const reason = description.slice(PAGE_STOPPED.length + 1);
    return { title: panel.pageStopped, detail: format(panel.pageStoppedHint, { reason }) };
  }
  const names = Object.keys(LOAD_ERROR_TEXTS) as (keyof typeof LOAD_ERROR_TEXTS)[];
  const name = names.find((candidate) => LOAD_ERROR_TEXTS[candidate] === description);
  return { title: panel.loadFailed, detail: name ? loadErrors[name] : noticeText(description) };
}

/** Translates a message of the host about the panel into the user's language. */
export function noticeText(text: string): string {
  const notice = readPanelNotice(text);
  return notice ? format(getTexts(browserTexts).notices[notice.name], { value: notice.value }) : text;
}
