import { getTexts } from "../../../shell/i18n/language.ts";
import { spreadsheetTexts } from "../../../shell/i18n/texts/spreadsheet.ts";

/**
 * The editor's buttons are bare pictures, and its canvases come before everything else when the user goes through the
 * window with Tab. Names the ones and puts the others in their place. Gives the function that ends this.
 */
export function nameControls(editor: HTMLElement): () => void {
  const { controls, notice } = getTexts(spreadsheetTexts);
  const names: Record<string, string> = controls;
  const mend = () => {
    for (const control of editor.querySelectorAll("button:not([aria-label]), input:not([aria-label])")) {
      const known = control.closest("[data-u-command], [data-u-comp]:not([data-u-comp=input])");
      const name = names[known?.getAttribute("data-u-command") ?? known?.getAttribute("data-u-comp") ?? ""];
      if (name && !control.textContent) control.setAttribute("aria-label", name);
    }
    for (const canvas of editor.querySelectorAll("canvas[tabindex='1']"))
      canvas.setAttribute("tabindex", "0");
    // Means nothing on an element that is no control.
    for (const element of editor.querySelectorAll("[aria-expanded]:not(button, [role])"))
      element.removeAttribute("aria-expanded");
    for (const [at, notices] of editor.querySelectorAll("section[aria-live]").entries())
      notices.setAttribute("aria-label", `${notice} ${at + 1}`);
  };
  mend();
  const observer = new MutationObserver(mend);
  observer.observe(editor, { childList: true, subtree: true });
  return () => observer.disconnect();
}
