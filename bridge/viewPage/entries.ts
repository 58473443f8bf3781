import { isTextField, listen, report, targetOf } from "./frame.ts";

/** The fields in which the user has written something. */
const written = new Set<Element>();

export function watchEntries(): void {
  listen("input", (event) => {
    const field = targetOf(event);
    // A box that is ticked tells of another kind of event.
    if (field && event.isTrusted && event instanceof InputEvent) written.add(field);
  });
  // What stays in a search field has been sent off, by Enter or with its button.
  listen<KeyboardEvent>("keydown", (event) => {
    const field = targetOf(event);
    if (event.key === "Enter" && !event.isComposing && field instanceof HTMLInputElement)
      written.delete(field);
  });
  listen("submit", ({ target: form }) => {
    const [field, another] = [...written].filter((each) => form instanceof Element && form.contains(each));
    // A form with several may come back with a complaint.
    if (field instanceof HTMLInputElement && !another) written.delete(field);
  });
  // With a page to which the user returns, the browser brings back what he has written there.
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
  // An editor that draws its text itself has no field with it, but asks before it is left.
  const leaving = document.createEvent("BeforeUnloadEvent");
  leaving.initEvent("beforeunload", false, true);
  return !dispatchEvent(leaving) || leaving.returnValue !== "";
}
