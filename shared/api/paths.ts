import { type Nothing, route } from "./route.ts";

export type KnownFolder = "home" | "app-data" | "app" | "temp" | "desktop" | "documents" | "downloads";

interface PathAnswer {
  path: string;
}

/** "app-data" is the folder of the user's data, "app" that of the program itself. */
export const readKnownFolder = route<{ folder: KnownFolder }, PathAnswer>("GET", "/path/folders/:folder");
/** Joins the segments into an absolute path. A relative one is resolved from the host's working folder. */
export const resolvePath = route<{ segments: string[] }, PathAnswer>("POST", "/path/resolve");
/** The path of a file that ships with the program. */
export const resolveResource = route<{ resource: string }, PathAnswer>("POST", "/path/resolve-resource");
/** Node's name of the operating system: "win32", "darwin", "linux". */
export const readPlatform = route<Nothing, { platform: string }>("GET", "/path/platform");
