import { type Done, type Nothing, route } from "./route.ts";

/** Answers without the token: a page asks it before it can know one. */
export const health = route<Nothing, Done>("GET", "/health");
