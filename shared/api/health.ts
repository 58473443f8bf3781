import { type Done, type Nothing, route } from "./route.ts";

/** Tells whether the host runs. It needs no token: a page asks this before it can know one. */
export const health = route<Nothing, Done>("GET", "/health");
