import type { Feature } from "../shell/features/Feature.ts";
import { startConversationIndex } from "./index/conversationIndex.ts";
import { startProjects } from "./projects/projects.ts";
import { startInterruptedRunsRecovery } from "./runs/interruptedRuns.ts";
import { installConversationTitleListener } from "./titles/generatedTitles.ts";

export const conversations: Feature = {
  start: [
    startConversationIndex,
    installConversationTitleListener,
    startProjects,
    startInterruptedRunsRecovery,
  ],
};
