import type { FastifyInstance } from "fastify";
import { readSubagentTranscript } from "../../../shared/api/subagents.ts";
import { once } from "../../../shared/once.ts";
import { ApiFailure } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import type { ConversationFolders } from "../ConversationFolders.ts";

export function transcriptRoutes(folders: ConversationFolders) {
  const transcripts = once(async () => {
    const { SubagentTranscriptService } = await import("./SubagentTranscriptService.ts");
    return new SubagentTranscriptService(folders);
  });
  return (api: FastifyInstance): void => {
    handle(api, readSubagentTranscript, async (query) => {
      const text = (name: keyof typeof query) => {
        const value = query[name];
        return (typeof value === "string" && value.trim()) || undefined;
      };
      const conversationId = text("conversationId") ?? "";
      const locator = {
        transcriptPath: text("transcriptPath"),
        sessionFile: text("sessionFile"),
        runId: text("runId"),
        asyncDir: text("asyncDir"),
        runIndex: Number(text("runIndex") ?? 0),
      };
      const isLocated = locator.transcriptPath || locator.sessionFile || (locator.runId && locator.asyncDir);
      const isIndex = Number.isInteger(locator.runIndex) && locator.runIndex >= 0;
      if (!/^[\w-]{1,160}$/.test(conversationId) || !isLocated || !isIndex) {
        throw new ApiFailure("INVALID_PARAMS", "conversationId and a valid transcript locator are required");
      }
      return (await transcripts()).readForRun(conversationId, locator);
    });
  };
}
