import { isTextField, listen, report, targetOf } from "./frame.ts";

/** The text fields in which the user has written something that would be lost with the page. */
const written = new Set<Element>();

export function watchEntries(): void {
  listen("input", (event) => {
    const field = targetOf(event);
    // Only typing sends an `InputEvent`. Ticking a box sends a plain `Event`, and leaves no text that could be lost.
    if (field && event.isTrusted && event instanceof InputEvent) written.add(field);
  });
  // After Enter or a click on the search button, the text in a search field has been sent and is no longer unsaved.
  listen<KeyboardEvent>("keydown", (event) => {
    const field = targetOf(event);
    if (event.key === "Enter" && !event.isComposing && field instanceof HTMLInputElement)
      written.delete(field);
  });
  listen("submit", ({ target: form }) => {
    const [field, another] = [...written].filter((each) => form instanceof Element && form.contains(each));
    // If only one field was filled in, as in a search form, its text has been sent and is no longer unsaved. A form
    // with several fields may come back with an error, and its texts are still needed.
    if (field instanceof HTMLInputElement && !another) written.delete(field);
  });
  // When the user returns to a page, the browser also restores what he had written there.
  listen("pageshow", () => {
    const [arrival] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
    if (arrival?.type !== "back_forward") return;
    for (const field of document.querySelectorAll("textarea")) {
      if (field.value !== field.defaultValue) written.add(field);
    }
    if (written.size > 0) report({ kind: "restored" });
  });
}

export function holdsEntries(): boolean {
  const textOf = (field: Element) => (isTextField(field) ? field.value : field.textContent);
  if ([...written].some((field) => field.isConnected && textOf(field).trim() !== "")) return true;
  // Editors that draw their text themselves have no field to look at. They answer "beforeunload" when something is
  // unsaved, so the page is asked with a made-up event.
  const leaving = document.createEvent("BeforeUnloadEvent");
  leaving.initEvent("beforeunload", false, true);
  return !dispatchEvent(leaving) || leaving.returnValue !== "";
}
