import type { ConversationFolders } from "../../conversations/ConversationFolders.ts";
import { log } from "../../log.ts";
import type { LeadIngestBatch, LeadIngestContext } from "../ingest/records.ts";
import type { LeadAccess } from "../LeadAccess.ts";
import type { LeadDatabase } from "../LeadDatabase.ts";
import { customsIngestionPolicy } from "./CustomsIngestionPolicy.ts";
import { LeadMcpPayloadResolver, type ToolResult } from "./LeadMcpPayloadResolver.ts";
import { normalizerOf } from "./normalizers/normalizerOf.ts";

const PREVIEW_SIZE = 20;

export interface LeadIngestRequest extends Omit<LeadIngestContext, "rawArtifactPath"> {
  result: string | ToolResult;
}

export type LeadIngestAnswer = Awaited<ReturnType<typeof ingestMcpResult>>;

/** Stores the result of one call of a trade-data tool. For a failed call it stores a failed run and returns null. */
export async function ingestMcpResult(
  leads: LeadAccess,
  folders: ConversationFolders,
  { result, ...call }: LeadIngestRequest,
) {
  const { toolName, query } = call;
  const normalize = normalizerOf(toolName);
  if (!normalize) return null;
  const resolver = new LeadMcpPayloadResolver(folders, call.conversationId);
  const resolved = await resolver.resolve(result);
  const { error, payload, ephemeralArtifact, rawArtifactPath } = resolved;
  const context = { ...call, rawArtifactPath: ephemeralArtifact ? undefined : rawArtifactPath };
  if (error !== undefined) {
    await leads.write(({ database }) => database.recordFailedRun(context, error));
    return null;
  }
  const batch = normalize(payload, query);
  const isStaged = customsIngestionPolicy.requiresConfirmation(toolName);
  const answer = await leads.write(({ database }) =>
    isStaged
      ? database.stageCustomsCandidates(context, customsIngestionPolicy.candidates(toolName, query, batch))
      : ingest(database, context, batch),
  );
  await resolver
    .cleanupAfterSuccess(resolved)
    .catch((failure) =>
      log("leads", `Failed to clean temporary ${isStaged ? "customs" : "MCP"} artifact:`, failure),
    );
  return answer;
}

function ingest(database: LeadDatabase, context: LeadIngestContext, batch: LeadIngestBatch) {
  const summary = database.ingest(context, batch);
  const preview = database
    .queryCompanies({ taskId: summary.taskId, limit: PREVIEW_SIZE })
    .items.map(({ id, name, countryCode, websiteUrl, email, phone }) => ({
      id,
      name,
      countryCode,
      websiteUrl,
      email,
      phone,
    }));
  return { mode: "ingested" as const, summary: { ...summary, preview } };
}
