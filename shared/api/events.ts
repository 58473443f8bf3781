import { type Done, route } from "./route.ts";

/** Publishes an event to every page, the sender's own included. */
export const emitEvent = route<{ event: string; payload: unknown }, Done>("POST", "/events/emit");
