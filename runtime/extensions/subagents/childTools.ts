import type { Tool } from "../../loop/Tool.ts";
import type { ExtensionFactory } from "../ExtensionApi.ts";

/** Gives a child's session the tools of the application that has launched it. */
export function createChildToolsExtension(tools: readonly Tool[], childId: string): ExtensionFactory {
  return {
    name: "child-tools",
    hidden: true,
    factory({ registerTool }) {
      for (const tool of tools) {
        if (tool.isForParentOnly) continue;
        // Results are stored by call id, which is unique only within one session.
        registerTool({
          ...tool,
          execute: (callId, ...rest) => tool.execute(`${childId}-${callId}`, ...rest),
        });
      }
    },
  };
}
