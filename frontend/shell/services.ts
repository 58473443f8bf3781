import type { ServiceName } from "../../shared/services.ts";

/**
 * The address of one of the maker's services, with `path` behind it; nothing where this installation has no such
 * service. Ask at each use: the configuration can arrive after the modules have loaded.
 */
export function serviceAddress(name: ServiceName, path = ""): string | undefined {
  const base = globalThis.window?.__TAVOAGENT_CONFIG__?.services?.[name];
  return base && base + path;
}
