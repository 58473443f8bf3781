import type { HostDomain } from "../api/HostDomain.ts";
import type { AgentContext } from "./createChatRuns.ts";
import { chatRoutes } from "./runs/chatRoutes.ts";

/** The agent at work. It is large, so that the program starts without it and loads it when it is first needed. */
export function createAgent(context: AgentContext): HostDomain {
  const load = async () => {
    const { createChatRuns } = await import("./createChatRuns.ts");
    return createChatRuns(context);
  };
  let loaded: ReturnType<typeof load> | undefined;
  return {
    routes: chatRoutes(() => {
      loaded ??= load();
      return loaded;
    }),
    stop: () => context.runs.stopAll(),
  };
}
