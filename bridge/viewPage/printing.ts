import { WRAPPER_EVENTS } from "../viewWrappers/events.ts";
import { listen, report } from "./frame.ts";

/** Reports that the user wants to print: a page calls `window.print`, and the browser's PDF viewer has a button. */
export function watchPrinting(): void {
  listen(WRAPPER_EVENTS.print, () => report({ kind: "print" }));
  if (location.protocol !== "chrome-extension:") return;
  listen("click", (event) => {
    if (event.composedPath().some((node) => node instanceof Element && node.id === "print")) {
      report({ kind: "print" });
    }
  });
}
