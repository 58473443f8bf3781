import * as api from "../../../shared/api/subagents.ts";
import type { SubagentTranscriptLocator } from "../../../shared/subagentTranscript.ts";
import { callRoute } from "../api/localApi.ts";

/** The second argument may be a whole subagent run. Only the fields that locate its transcript are sent. */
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
