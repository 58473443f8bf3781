import { useCallback, useRef } from "react";

const REMEMBERED = 6;

/**
 * The element that has lost the focus last. When a layer with `autoFocus` opens, the focus has already moved before our
 * code runs, so `document.activeElement` no longer tells where it was.
 */
let lastLeft: Element | null = null;
globalThis.document?.addEventListener("focusout", ({ target }) => {
  lastLeft = target as Element;
});

/**
 * Elements that had the focus before layers opened, the latest first. If the latest is gone by now, for instance in a
 * dialog that has closed, the next one gets the focus back.
 */
let origins: Element[] = [];

/** Call it when a layer opens. The returned function gives the focus back, unless another element has it by then. */
export function rememberFocus(): () => void {
  const latest = [document.activeElement, lastLeft].flatMap((element) => {
    if (!element || element === document.body) return [];
    // A menu's entry disappears with the menu. So the focus goes back to the button that had opened the menu.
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
 * For the content of a menu. Radix gives the focus back to the menu's button only once the menu has faded out. By then
 * the user may be typing elsewhere, and must not lose the focus.
 */
export const leavesFocusOnceTaken = {
  onCloseAutoFocus(event: Event) {
    if (document.activeElement !== document.body) event.preventDefault();
  },
};

/** For the content of a dialog that was not opened by a Radix trigger. Gives the focus back when the dialog closes. */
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
