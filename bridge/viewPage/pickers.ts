// The popups of lists, dates and colours are missing from the page's picture, so `bridge/layers/pickers.ts` opens one
// of its own in the window.
import type { Picker } from "../../shared/webViews.ts";
import { WRAPPER_EVENTS } from "../viewWrappers/events.ts";
import { afterPage, listen, placeOf, report, targetOf } from "./frame.ts";

let control: HTMLSelectElement | HTMLInputElement | undefined;

export function watchPickers(): void {
  const openList = (event: Event) => {
    const list = targetOf(event);
    if (!event.isTrusted || !hasPopup(list)) return;
    afterPage(event, () => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      list.focus();
      offer(list);
    });
  };
  listen<MouseEvent>("mousedown", (event) => event.button === 0 && openList(event));
  listen<KeyboardEvent>("keydown", (event) => {
    const { key, altKey } = event;
    if ([" ", "Enter", "F4"].includes(key) || (altKey && key.startsWith("Arrow"))) openList(event);
  });

  // Only the browser knows which part of a date or colour field opens its popup. So it may open the popup, which nobody
  // sees. This tells the host to close it, and to offer the program's own popup instead.
  const followField = (event: Event) => {
    const field = targetOf(event);
    if (
      !(field instanceof HTMLInputElement) ||
      !/^(color|date|datetime-local|month|time|week)$/.test(field.type)
    )
      return;
    setTimeout(() => {
      const isOpen = CSS.supports("selector(:open)") ? field.matches(":open") : event.type !== "keydown";
      if (isOpen) offer(field);
    });
  };
  listen("click", followField);
  listen("keydown", followField);
  listen(WRAPPER_EVENTS.picker, followField);
}

function hasPopup(element: Element | undefined): element is HTMLSelectElement {
  if (!(element instanceof HTMLSelectElement) || element.matches(":disabled")) return false;
  // The user sees a picture of the page, in which the popups of most lists are missing. But a list with `appearance:
  // base-select` is drawn by the page itself, popup included, and needs no other.
  return !element.multiple && element.size <= 1 && getComputedStyle(element).appearance !== "base-select";
}

function offer(opened: HTMLSelectElement | HTMLInputElement): void {
  control = opened;
  report({ kind: "picker", picker: describe(opened), place: placeOf(opened) });
}

function describe(opened: HTMLSelectElement | HTMLInputElement): Picker {
  if (opened instanceof HTMLInputElement) {
    const { type, value, min, max, step } = opened;
    return { kind: "value", type, value, min, max, step };
  }
  const entries = [...opened.options]
    .filter((option) => getComputedStyle(option).display !== "none")
    .map((option) => ({
      index: option.index,
      label: option.label,
      group: option.closest("optgroup")?.label ?? "",
      disabled: option.matches(":disabled"),
    }));
  const fontSize = Number.parseFloat(getComputedStyle(opened).fontSize);
  return { kind: "list", entries, selected: opened.selectedIndex, fontSize };
}

/**
 * Enters what the user has picked. Frameworks replace a field's setters to recognise their own changes; those don't
 * exist in this isolated world, so this counts as the user's change.
 */
export function picked(value: string | number): void {
  if (control instanceof HTMLSelectElement) control.selectedIndex = Number(value);
  else if (control) control.value = String(value);
  control?.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
  control?.dispatchEvent(new Event("change", { bubbles: true }));
}
