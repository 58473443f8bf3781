import type { SessionAdditionProvider } from "../../agent/sessions/SessionAddition.ts";
import type { HostDomain } from "../../api/HostDomain.ts";
import type { MemoryContext } from "./createMemoryServices.ts";
import { memoryRoutes } from "./memoryRoutes.ts";

/** The agent's long-term memory. Its code is read at the first run, or when the settings ask for it. */
export function createMemory(
  context: MemoryContext,
): HostDomain & { sessionAddition: SessionAdditionProvider } {
  const load = async () => (await import("./createMemoryServices.ts")).createMemoryServices(context);
  let loaded: ReturnType<typeof load> | undefined;
  const services = () => {
    loaded ??= load();
    return loaded;
  };
  return {
    routes: memoryRoutes(services),
    sessionAddition: async (run) => (await services()).prepareRun(run),
    stop: async () => (await loaded)?.stop(),
  };
}
