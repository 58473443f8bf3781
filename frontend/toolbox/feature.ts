/*
 * Registers the toolbox with the app: its view, the card for skill proposals and the work to do at
 * start. The heavier modules are imported on first use, so they don't weigh on loading this one.
 */
import { Blocks } from "lucide-react";
import { runtimeToolRequested } from "../run/pageEvents.ts";
import { provideToRuns } from "../run/runSources.ts";
import type { Feature } from "../shell/features/Feature.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { startDiscovery } from "./discovery/startDiscovery.ts";

const log = createLogger("runtime-tool");

/**
 * Repeated imports give the same module instance, so the servers offered to runs and the sync
 * started below share their state.
 */
const mcpSync = () => import("./mcp/mcpSync.ts");

export const toolbox: Feature = {
  views: [
    { mode: "toolbox", icon: Blocks, label: (t) => t.toolbox.title, load: () => import("./ToolboxView.tsx") },
  ],
  cards: { "skill-proposal": () => import("./drafts/SkillProposalCard.tsx") },
  start: [
    startDiscovery,
    () => provideToRuns({ mcpServers: async () => (await mcpSync()).configuredServers() }),
    () =>
      runtimeToolRequested.on((request) =>
        import("./runtimeTools/RuntimeToolService.ts")
          .then(({ handleRuntimeToolBridgeRequest }) => handleRuntimeToolBridgeRequest(request))
          .catch((error) => log.error("Failed to handle bridge request:", error)),
      ),
    async () => (await mcpSync()).initMCPStoreSync(),
  ],
};
