import type { Environment } from "../../desktop/system/runProcess.ts";

const separatorOf = (platform: NodeJS.Platform) => (platform === "win32" ? ";" : ":");
const pathKeysOf = (env: Environment) => Object.keys(env).filter((key) => key.toLowerCase() === "path");
const keptKeyOf = (env: Environment, platform: NodeJS.Platform) =>
  platform === "win32" ? "Path" : (pathKeysOf(env)[0] ?? "PATH");

/**
 * A copy of the variables with a single search path. On Windows its name may occur in several spellings, such as "PATH"
 * and "Path": these are joined.
 */
export function normalizePathEnv(env: Environment, platform: NodeJS.Platform): Environment {
  const keys = pathKeysOf(env);
  const others = Object.fromEntries(Object.entries(env).filter(([key]) => !keys.includes(key)));
  const values = new Set(keys.map((key) => env[key]).filter(Boolean));
  return { ...others, [keptKeyOf(env, platform)]: [...values].join(separatorOf(platform)) };
}

function searchPathOf(env: Environment, platform: NodeJS.Platform): string {
  return env[keptKeyOf(env, platform)] ?? env.PATH ?? env.Path ?? "";
}

/** A copy of the variables, with these folders first on the search path. */
export function prependPath(env: Environment, folders: string[], platform: NodeJS.Platform): Environment {
  const path = [...folders, searchPathOf(env, platform)].filter(Boolean).join(separatorOf(platform));
  return { ...env, [keptKeyOf(env, platform)]: path, ...(platform === "win32" && { PATH: path }) };
}

/** The folders that are not on the search path yet, each once. */
export function missingFromPath(env: Environment, folders: string[], platform: NodeJS.Platform): string[] {
  const comparable = (folder: string) => (platform === "win32" ? folder.toLowerCase() : folder);
  const known = new Set(searchPathOf(env, platform).split(separatorOf(platform)).map(comparable));
  return folders.filter((folder) => !known.has(comparable(folder)) && known.add(comparable(folder)));
}
