import { WRAPPER_EVENTS } from "../viewWrappers/events.ts";
import { listen, report } from "./frame.ts";

/** Pages ask for it by a function, and the browser's own viewer of PDFs by a button. */
export function watchPrinting(): void {
  listen(WRAPPER_EVENTS.print, () => report({ kind: "print" }));
  if (location.protocol !== "chrome-extension:") return;
  listen("click", (event) => {
    if (event.composedPath().some((node) => node instanceof Element && node.id === "print")) {
      report({ kind: "print" });
    }
  });
}
