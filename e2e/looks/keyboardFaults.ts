/*
 * Runs one function inside the page that gathers fault lines in two passes. The first goes over
 * the whole body for elements that look clickable but neither are nor hold a control. The second
 * focuses the controls of the last dialog in the document, or of main when there is none, and
 * compares their looks before and after. It moves the page's real focus and hands it back at the
 * end, so two calls must not overlap on one page.
 */
import type { Page } from "playwright-core";

/** What the screen as it stands keeps from those who use no pointer, a line for each element. Expect none. */
export function keyboardFaults(page: Page): Promise<string[]> {
  // The function is sent to the browser as text, so every constant and helper it uses has to stand
  // inside it.
  return page.evaluate(async () => {
    const CONTROLS = "button, a[href], input, select, textarea, [contenteditable=true], [tabindex='0']";
    /** The arrow keys go through what these hold. */
    const COMPOSITES =
      "[role=radiogroup], [role=tablist], [role=menu], [role=listbox], [role=tree], [role=grid]";
    const nextFrame = () => new Promise(requestAnimationFrame);
    /** The workbook editor is a library's. */
    const isShown = (element: Element) =>
      !element.closest("[class*=univer]") &&
      element.checkVisibility({ visibilityProperty: true, opacityProperty: true }) &&
      !element.closest("[inert]");
    const describe = (element: Element) => element.outerHTML.slice(0, 160);
    const faults: string[] = [];

    for (const element of document.body.querySelectorAll("*")) {
      const { parentElement } = element;
      const isPressed = getComputedStyle(element).cursor === "pointer";
      if (!isPressed || !isShown(element) || !parentElement) continue;
      // The pointer cursor is inherited, so only the outermost element that has it is judged: an
      // icon inside a clickable card is passed over.
      if (
        getComputedStyle(parentElement).cursor === "pointer" ||
        element.closest(`label, summary, ${CONTROLS}`)
      )
        continue;
      if (!element.querySelector(CONTROLS)) faults.push(`only for the pointer: ${describe(element)}`);
    }

    const dialogs = document.querySelectorAll("[role=dialog], [role=alertdialog]");
    const area = [...dialogs].at(-1) ?? document.querySelector("main") ?? document.body;
    const before = document.activeElement as HTMLElement | null;
    const looks = (element: Element) => {
      const shown = [element, element.parentElement, element.parentElement?.parentElement];
      const styles = shown.filter((each) => !!each).map((each) => getComputedStyle(each));
      // A button that covers its card has its ring there.
      return [...styles, getComputedStyle(element, "::after")].map(
        ({ outline, boxShadow, borderColor }) => `${outline} ${boxShadow} ${borderColor}`,
      );
    };
    for (const control of area.querySelectorAll<HTMLElement>(CONTROLS)) {
      if (!isShown(control) || control.matches(":disabled, [type=hidden], [type=file]")) continue;
      if (control.closest(COMPOSITES)) continue;
      if (control.tabIndex < 0 && control.matches("button, a, input, select, textarea"))
        faults.push(`out of the tab key's reach: ${describe(control)}`);
      // Taking the focus away from the previous control first keeps its ring, or a parent's focus
      // style, out of the unfocused looks measured next.
      before?.focus();
      if (control === before) continue;
      const unfocused = looks(control).join();
      control.focus();
      // A frame lets a transition of the ring begin; read at once, the styles could still equal
      // the old ones.
      await nextFrame();
      if (document.activeElement !== control) faults.push(`cannot be focused: ${describe(control)}`);
      else if (looks(control).join() === unfocused)
        faults.push(`its focus cannot be seen: ${describe(control)}`);
    }
    before?.focus();
    return faults;
  });
}
