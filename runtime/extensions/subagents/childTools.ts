import type { Tool } from "../../loop/Tool.ts";
import type { ExtensionFactory } from "../ExtensionApi.ts";

/** Gives the session of a subagent the application's own tools. */
export function createChildToolsExtension(tools: readonly Tool[], childId: string): ExtensionFactory {
  return {
    name: "child-tools",
    hidden: true,
    factory({ registerTool }) {
      for (const tool of tools) {
        if (tool.isForParentOnly) continue;
        // The application stores results by call id, which is unique only within one session. The prefix keeps the
        // results of several subagents apart.
        registerTool({
          ...tool,
          execute: (callId, ...rest) => tool.execute(`${childId}-${callId}`, ...rest),
        });
      }
    },
  };
}
