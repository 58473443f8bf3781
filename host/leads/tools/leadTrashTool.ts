import { makeRawSchema } from "../../../runtime/loop/inputSchema.ts";
import type { BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import { clean } from "../database/values.ts";
import type { GetLeads } from "../LeadAccess.ts";

const DESCRIPTION = [
  "对 Tavo-CRM 回收站执行受控操作：把用户明确指定的公司移入回收站（软删除，可恢复）、按清理任务恢复、查看回收任务。",
  "action=trash 把 companyIds（先用 lead_sqlite 从 agent_lead_companies 查到的 company_id 列表）移入回收站，返回任务 ID 和实际移动的数量。",
  "action=restore 按 jobId 把整个任务的公司恢复到正常列表。",
  "action=history 列出最近的回收任务及其任务 ID、数量和状态，供用户要求恢复时核对。",
  "只有用户明确要求删除、移入回收站或归档时才能执行 trash，执行后必须如实报告实际移动的数量和任务 ID，不得夸大。",
].join("");

/** Moves companies to the trash and back. Only the user can delete them for good, in the cleanup panel. */
export function createLeadTrashTool(getLeads: GetLeads): BackendToolSpec {
  return {
    name: "lead_trash",
    description: DESCRIPTION,
    parameters: makeRawSchema(
      {
        action: {
          type: "string",
          enum: ["trash", "restore", "history"],
          description: "操作：trash 移入回收站，restore 按任务恢复，history 查看回收任务",
        },
        companyIds: {
          type: "array",
          items: { type: "string" },
          description: "trash 必填：要移入回收站的公司在 agent_lead_companies 中的 company_id",
        },
        jobId: { type: "string", description: "restore 必填：清理任务 ID，来自 trash 的返回结果或 history" },
      },
      ["action"],
    ),
    reach: ({ action }) => (clean(action) === "history" ? {} : { keeps: clean(action) }),
    async execute({ companyIds, ...input }) {
      const leads = await getLeads();
      const [action, jobId] = [clean(input.action), clean(input.jobId)];
      switch (action) {
        case "trash":
          if (!Array.isArray(companyIds) || companyIds.length === 0)
            throw new Error("lead_trash action=trash 需要 companyIds");
          return leads.write((service) => service.trashCompaniesByPublicIds(companyIds));
        case "restore":
          if (!jobId) throw new Error("lead_trash action=restore 需要 jobId");
          return leads.write((service) => service.restoreCleanup(jobId));
        case "history":
          return leads.read.trashHistory();
        default:
          throw new Error(`lead_trash 不支持的 action：${action}`);
      }
    },
  };
}
