import { useRef } from "react";

let latestOrigin: Element | null = null;

/**
 * For the content of a dialog that opens without a trigger of its own: gives the keyboard back to what had it,
 * unless something else has taken it in the meantime.
 */
export function useFocusReturn() {
  const origin = useRef<Element>(null);
  return {
    onOpenAutoFocus() {
      // A dialog that follows another one at once finds the keyboard nowhere.
      if (document.activeElement !== document.body) latestOrigin = document.activeElement;
      origin.current = latestOrigin;
    },
    onCloseAutoFocus(event: Event) {
      event.preventDefault();
      if (document.activeElement === document.body) (origin.current as HTMLElement | null)?.focus();
    },
  };
}
