import type { StageInput } from "../../shared/windowLayers.ts";
import { desktop, element } from "./layerRoot.ts";

export const canvas = element("canvas", { hidden: true });
/**
 * Takes the mouse for the whole area in which a web page is shown. After a resize, the canvas may be smaller than that
 * until the page's next picture arrives.
 */
export const screen = element("div", { className: "screen" }, canvas);
/**
 * Takes the keys for the web view. The invisible field stands at the page's caret, because an input method shows its
 * candidates beside it.
 */
export const keyboard = element("textarea", {
  className: "keyboard",
  spellcheck: false,
  autocapitalize: "off",
  autocomplete: "off",
});
export const stage = element("div", { className: "stage", hidden: true }, screen, keyboard);

/** `showing` rises with each view that the host puts on the stage, so that late pictures and input are recognised. */
export const current = { showing: 0 };

export function sendInput(input: StageInput, showing = current.showing): void {
  desktop.post("stage:input", showing, input);
}

export function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent | MouseEvent): number {
  return (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);
}
