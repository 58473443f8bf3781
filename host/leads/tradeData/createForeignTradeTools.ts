import { SKILL_KEY_SECRET } from "../../../shared/api/account.ts";
import type { BackendChatRequest } from "../../agent/contract/BackendChatRequest.ts";
import type { BackendToolSpec, ToolOutcome } from "../../agent/tools/BackendToolSpec.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import type { ConversationFolders } from "../../conversations/ConversationFolders.ts";
import { log } from "../../log.ts";
import type { CustomsCandidateBatch } from "../ingest/records.ts";
import type { GetLeads } from "../LeadAccess.ts";
import { ForeignTradeToolGroup } from "./ForeignTradeToolGroup.ts";
import type { LeadIngestAnswer } from "./ingestMcpResult.ts";
import { type GatewaySettings, TavoForeignTradeHttpGateway } from "./TavoForeignTradeHttpGateway.ts";

/** How many companies the note to the model lists. It reads further ones from `agent_lead_customs_candidates`. */
const CANDIDATES_IN_NOTE = 40;

interface ForeignTradeServices extends Omit<GatewaySettings, "apiKey"> {
  secrets: { get(name: string): string | null };
  folders: ConversationFolders;
  getLeads: GetLeads;
}

/** The trade-data tools for one run. All that they find for one message of the user becomes one search batch. */
export function createForeignTradeTools(
  request: BackendChatRequest,
  context: ForeignTradeServices,
): BackendToolSpec[] {
  const { services, fetch, secrets, folders } = context;
  const { conversationId, userMessageId: messageId, loopId, message: userRequest } = request;
  const turn = {
    taskKey: `turn:${conversationId}:${messageId}`,
    conversationId,
    messageId,
    loopId,
    userRequest,
  };

  async function file(toolName: string, query: Record<string, unknown>, { text, isError }: ToolOutcome) {
    try {
      const { ingestMcpResult } = await import("./ingestMcpResult.ts");
      const result = { content: [{ type: "text", text }], isError };
      const leads = await context.getLeads();
      return noteOn(await ingestMcpResult(leads, folders, { ...turn, toolName, query, result }));
    } catch (error) {
      log("leads", `Could not file a result of ${toolName}:`, error);
      return `[客户库] 本次结果未能入库：${messageOf(error)}。请如实告知用户。`;
    }
  }

  const gateway = new TavoForeignTradeHttpGateway({ services, fetch, apiKey: secrets.get(SKILL_KEY_SECRET) });
  return new ForeignTradeToolGroup(gateway)
    .createSpecs()
    .map((spec) => ({ ...spec, afterCall: (input, outcome) => file(spec.name, input, outcome) }));
}

function noteOn(answer: LeadIngestAnswer): string | undefined {
  if (!answer) return "[客户库] 服务没有返回可用的结果，本次查询已记为失败，没有数据入库。";
  if (answer.mode === "confirmation_required") return noteOnCandidates(answer);
  const { taskId, companiesCreated, companiesUpdated, contactsCreated, contactsUpdated, preview } =
    answer.summary;
  const filed =
    `[客户库] 已自动归入搜索批次（task_id：${taskId}）：新增企业 ${companiesCreated} 家、更新 ${companiesUpdated} 家，` +
    `新增联系人 ${contactsCreated} 位、更新 ${contactsUpdated} 位。无需再次写入。`;
  // If no company is new, a list would only repeat what an earlier search has already told the model.
  if (companiesCreated === 0) return filed;
  const companies = preview.map(
    ({ id, name, countryCode }) => `- ${quoted(name)}（${countryCode ?? "国家未知"}）company_id：${id}`,
  );
  return [filed, "本批次最近更新的企业：", ...companies].join("\n");
}

/** Company names come from outside. In quotes they cannot pass for a line of this note to the model. */
const quoted = (name: string) => JSON.stringify(name);

function noteOnCandidates({
  runId,
  known,
  candidateCount,
  candidates,
}: CustomsCandidateBatch): string | undefined {
  const customers = known.slice(0, CANDIDATES_IN_NOTE).map(({ name }) => quoted(name));
  const filed =
    known.length > 0
      ? [
          `[客户库] 海关数据中的 ${known.length} 家企业已是客户，新的贸易记录已归入其名下，无需确认：${customers.join("、")}`,
        ]
      : [];
  if (candidateCount === 0) return filed[0];
  return [
    ...filed,
    `[客户库] 海关数据中的 ${candidateCount} 家企业尚未入库，等待用户确认（run_id：${runId}）：`,
    ...candidates
      .slice(0, CANDIDATES_IN_NOTE)
      .map(
        ({ candidateId, companyName, role, countryCode }) =>
          `- ${quoted(companyName)}（${role}，${countryCode ?? "国家未知"}）candidate_id：${candidateId}`,
      ),
    "完整名单在视图 agent_lead_customs_candidates 中。用户同意入库后，用 lead_sqlite 执行 " +
      "UPDATE agent_lead_customs_candidates SET status = 'confirmed' WHERE candidate_id = :id；不需要的设为 'rejected'。",
  ].join("\n");
}
