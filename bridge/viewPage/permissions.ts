import { sitePermissions } from "../../shared/webViews.ts";
import { WRAPPER_EVENTS } from "../viewWrappers/events.ts";
import { listen, report } from "./frame.ts";

/**
 * Passes the questions of `bridge/viewWrappers/` to the host. A page could send the same events itself, but gains
 * nothing that calling the wrapped function wouldn't give it.
 */
export function watchPermissions(): void {
  listen<CustomEvent>(WRAPPER_EVENTS.ask, ({ detail }) => {
    const [id, ...asked] = String(detail).split(" ");
    // No browser grants these permissions to an unencrypted site.
    const permissions = isSecureContext ? sitePermissions.filter((name) => asked.includes(name)) : [];
    report({ kind: "permission", id: Number(id), permissions });
  });
}

export function permitted(id: number, text: string | null): void {
  dispatchEvent(new CustomEvent(`${WRAPPER_EVENTS.answer}-${id}`, { detail: text }));
}
