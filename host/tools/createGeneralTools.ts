import type { ImageModelRegistry } from "../../runtime/models/ImageModelRegistry.ts";
import type { BackendToolProvider } from "../agent/tools/BackendToolSpec.ts";
import type { RealtimeEventService } from "../api/RealtimeEventService.ts";
import type { ScheduledTaskService } from "../schedules/ScheduledTaskService.ts";
import type { RuntimeToolBroker } from "./bridge/FrontendRequestBroker.ts";
import { createArtifactTools } from "./general/artifactTools.ts";
import { createAutomationTools } from "./general/automationTools.ts";
import { createBoardProgressTool } from "./general/boardProgressTool.ts";
import { ConversationTitles, createConversationTitleTool } from "./general/conversationTitleTool.ts";
import { createSystemTools, type SystemToolServices } from "./general/systemTools.ts";
import { ImageGenerationService } from "./images/ImageGenerationService.ts";
import { createMediaTools } from "./images/mediaTools.ts";
import { createMcpTools } from "./mcp/mcpTools.ts";

export interface GeneralToolServices extends SystemToolServices {
  runtimeTools: RuntimeToolBroker;
  events: RealtimeEventService;
  /**
   * Undefined in headless mode: the desktop program may be running at the same time, and only one process may manage
   * the scheduled tasks.
   */
  scheduledTasks: ScheduledTaskService | undefined;
  imageModels: ImageModelRegistry;
  fetch: typeof fetch;
}

/** The tools of every run, in both editions. */
export function createGeneralTools(services: GeneralToolServices): BackendToolProvider {
  const titles = new ConversationTitles(services.events);
  const images = new ImageGenerationService(services.fetch, services.imageModels);
  return (run) => [
    ...createArtifactTools(run),
    createBoardProgressTool(),
    ...(services.scheduledTasks
      ? createAutomationTools(run, services.scheduledTasks, services.channelPush)
      : []),
    ...createSystemTools(run, services),
    ...createMcpTools(run, services.runtimeTools),
    ...createMediaTools(run, images),
    ...createConversationTitleTool(run, titles),
  ];
}
