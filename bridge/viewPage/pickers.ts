// The popups of lists, dates and colours are no part of the page's picture: the stage opens its own.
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

  // Which part of such a field opens its popup only the browser knows; so it opens, and the host closes it.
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
  // A list that the page has styled itself is in the picture.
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

/** Set from this world, the value passes the setters with which frameworks tell their own changes from the user's. */
export function picked(value: string | number): void {
  if (control instanceof HTMLSelectElement) control.selectedIndex = Number(value);
  else if (control) control.value = String(value);
  control?.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
  control?.dispatchEvent(new Event("change", { bubbles: true }));
}
