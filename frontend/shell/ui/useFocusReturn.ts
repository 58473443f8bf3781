import { useCallback, useRef } from "react";

const REMEMBERED = 6;

/** `autoFocus` takes the keyboard before anybody is told that a layer opens: this had it until then. */
let lastLeft: Element | null = null;
globalThis.document?.addEventListener("focusout", ({ target }) => {
  lastLeft = target as Element;
});

/** The latest first. What closed in the meantime is passed over, so a layer that follows another finds its origin. */
let origins: Element[] = [];

/** Call it when a layer opens. What it returns gives the keyboard back, unless something else has taken it. */
export function rememberFocus(): () => void {
  const latest = [document.activeElement, lastLeft].flatMap((element) => {
    if (!element || element === document.body) return [];
    // A menu's entry goes with the menu, so its control stands for it.
    const control = element.closest("[role=menu]")?.getAttribute("aria-labelledby");
    return [(control && document.getElementById(control)) || element];
  });
  const mine = [...latest, ...origins].slice(0, REMEMBERED);
  origins = mine;
  return () => {
    if (document.activeElement !== document.body) return;
    (mine.find((element) => element.isConnected) as HTMLElement | undefined)?.focus();
  };
}

/**
 * For the content of a menu, which gives the keyboard back to its control only once it has faded out: by then the user
 * may be typing elsewhere.
 */
export const leavesFocusOnceTaken = {
  onCloseAutoFocus(event: Event) {
    if (document.activeElement !== document.body) event.preventDefault();
  },
};

/** For the content of a dialog that opens without a trigger of its own. */
export function useFocusReturn() {
  const giveBack = useRef(() => {});
  const ref = useCallback((content: Element | null) => {
    if (content) giveBack.current = rememberFocus();
  }, []);
  return {
    ref,
    onCloseAutoFocus(event: Event) {
      event.preventDefault();
      giveBack.current();
    },
  };
}
