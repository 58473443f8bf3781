import * as paths from "../../../shared/api/paths.ts";
import { callRoute } from "../api/localApi.ts";
import { RuntimePathCache } from "./RuntimePathCache.ts";

const folders = new RuntimePathCache();

function knownFolder(folder: paths.KnownFolder): Promise<string> {
  return folders.get(folder, async () => (await callRoute(paths.readKnownFolder, { folder })).path);
}

export const homeDir = () => knownFolder("home");
/** The folder in which the program keeps the user's data. */
export const appDataDir = () => knownFolder("app-data");
/** The folder in which the program is installed. */
export const appDir = () => knownFolder("app");
export const tempDir = () => knownFolder("temp");
export const desktopDir = () => knownFolder("desktop");
export const documentDir = () => knownFolder("documents");
export const downloadDir = () => knownFolder("downloads");

/** Has the host join the segments to an absolute path. */
export async function resolve(...segments: string[]): Promise<string> {
  return (await callRoute(paths.resolvePath, { segments })).path;
}

/** The path of a file that ships with the program. */
export async function resolveResource(resource: string): Promise<string> {
  return (await callRoute(paths.resolveResource, { resource })).path;
}

/** Node's name of the operating system: "win32", "darwin", "linux". */
export async function platform(): Promise<string> {
  return (await callRoute(paths.readPlatform, {})).platform;
}
