import * as api from "../../../shared/api/subagents.ts";
import type { SubagentTranscriptLocator } from "../../../shared/subagentTranscript.ts";
import { callRoute } from "../api/localApi.ts";

/** Takes a whole row too. */
export const readSubagentTranscript = (
  conversationId: string,
  { transcriptPath, sessionFile, runId, asyncDir, runIndex }: SubagentTranscriptLocator,
) =>
  callRoute(api.readSubagentTranscript, {
    conversationId,
    transcriptPath,
    sessionFile,
    runId,
    asyncDir,
    runIndex,
  });
