import type { Feature } from "../shell/features/Feature.ts";
import { startConversationIndex } from "./index/conversationIndex.ts";
import { startProjects } from "./projects/projects.ts";
import { startInterruptedRunsRecovery } from "./runs/interruptedRuns.ts";
import { installConversationTitleListener } from "./titles/generatedTitles.ts";
import { startFolderGrants } from "./workspace/permissionStore.ts";

export const conversations: Feature = {
  start: [
    startConversationIndex,
    installConversationTitleListener,
    startProjects,
    startFolderGrants,
    startInterruptedRunsRecovery,
  ],
};
