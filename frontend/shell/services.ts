import type { ServiceName } from "../../shared/services.ts";

/**
 * The address of one of the maker's services, with `path` appended; undefined where this installation does not have the
 * service. Call it at each use: the configuration may arrive after the modules have loaded.
 */
export function serviceAddress(name: ServiceName, path = ""): string | undefined {
  const base = globalThis.window?.__TAVOAGENT_CONFIG__?.services?.[name];
  return base && base + path;
}
