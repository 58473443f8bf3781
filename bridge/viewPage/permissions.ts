import { sitePermissions } from "../../shared/webViews.ts";
import { WRAPPER_EVENTS } from "../viewWrappers/events.ts";
import { listen, report } from "./frame.ts";

/** A page can send these events itself, and gains no more by it than by calling the function. */
export function watchPermissions(): void {
  listen<CustomEvent>(WRAPPER_EVENTS.ask, ({ detail }) => {
    const [id, ...asked] = String(detail).split(" ");
    // An unencrypted site has none of them in any browser.
    const permissions = isSecureContext ? sitePermissions.filter((name) => asked.includes(name)) : [];
    report({ kind: "permission", id: Number(id), permissions });
  });
}

export function permitted(id: number, text: string | null): void {
  dispatchEvent(new CustomEvent(`${WRAPPER_EVENTS.answer}-${id}`, { detail: text }));
}
