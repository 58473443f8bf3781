import { type RefObject, useEffect, useEffectEvent } from "react";
import { rememberFocus } from "./useFocusReturn.ts";

const OPEN_DIALOG = ':is([role="dialog"], [role="alertdialog"])[data-state="open"]';

/**
 * While `open` is true, Escape or a press outside calls `dismiss`. This does not apply while a dialog is open, nor to a
 * press on an element that matches the selector `spared`. When the layer closes, the focus goes back to where it was.
 */
export function useDismissibleLayer(
  open: boolean,
  layer: RefObject<HTMLElement | null>,
  dismiss: () => void,
  spared?: string,
): void {
  const dismissUnlessCovered = useEffectEvent((event: Event) => {
    if (document.querySelector(OPEN_DIALOG)) return;
    // Dismissing may ask a question, which the same Escape would answer.
    if (event.type === "keydown") event.stopPropagation();
    dismiss();
  });
  useEffect(() => {
    if (!open) return;
    const giveFocusBack = rememberFocus();
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    window.addEventListener(
      "pointerdown",
      (event) => {
        const target = event.target as Element;
        if (!layer.current?.contains(target) && !(spared && target.closest(spared)))
          dismissUnlessCovered(event);
      },
      options,
    );
    window.addEventListener(
      "keydown",
      (event) => {
        if (event.key === "Escape" && !event.isComposing) dismissUnlessCovered(event);
      },
      options,
    );
    return () => {
      listening.abort();
      giveFocusBack();
    };
  }, [open, layer, spared]);
}
