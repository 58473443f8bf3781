import { type Done, route } from "./route.ts";

/** Opens a link, a file or a folder with the system's program for it. `url` may be a plain path. */
export const openExternal = route<{ url: string }, Done>("POST", "/shell/open-url");
export const revealInFolder = route<{ path: string }, Done>("POST", "/shell/reveal-in-dir");
