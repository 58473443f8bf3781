import { makeSchema, text } from "../../../runtime/loop/inputSchema.ts";
import { keepsWhatItWrites } from "../../../runtime/loop/Reach.ts";
import {
  type BackendToolContext,
  type BackendToolSpec,
  defineBackendTool,
} from "../../agent/tools/BackendToolSpec.ts";
import type { GetLeads } from "../LeadAccess.ts";
import { outreachParameters, outreachResultOf } from "./outreachParameters.ts";

/** How a run reports on the jobs of a campaign. Neither tool sends mail. */
export function createLeadOutreachTools(
  { request }: BackendToolContext,
  getLeads: GetLeads,
): BackendToolSpec[] {
  return [
    defineBackendTool({
      name: "lead_outreach_save_result",
      description:
        "保存当前客户自动开发任务的标准企业档案、主产品图和个性化开发信草稿。每个任务只调用一次；该工具不会发送邮件。",
      parameters: outreachParameters,
      reach: keepsWhatItWrites,
      async execute(input) {
        const result = outreachResultOf(input);
        const leads = await getLeads();
        const { id, status } = await leads.write((service) =>
          service.database.saveOutreachResult(result, request.conversationId),
        );
        return { saved: true, jobId: id, status, note: "开发信已保存为待审核草稿，未发送邮件。" };
      },
    }),
    defineBackendTool({
      name: "lead_outreach_mark_sent",
      description: "仅在 email_send 已成功返回后，标记当前客户的开发信已经发送。不得在发送前调用。",
      parameters: makeSchema(
        {
          job_id: text("当前开发任务 ID"),
          company_id: text("当前公司 ID"),
        },
        ["job_id", "company_id"],
      ),
      reach: keepsWhatItWrites,
      async execute({ job_id: jobId, company_id: companyId }) {
        const leads = await getLeads();
        const draft = leads.read.database.getCompanyOverview(companyId)?.outreachDraft;
        if (draft?.jobId !== jobId) throw new Error("Outreach draft not found");
        // Whatever has left is marked by now. A model's word alone would keep the user from sending the draft.
        if (draft.status === "unconfirmed")
          throw new Error("服务器没有确认这封开发信，不能标记为已发送；由用户核实后在企业详情里决定");
        if (draft.status !== "sent") throw new Error("这封开发信没有发出，仍是草稿，不能标记为已发送");
        return { marked: true, jobId, status: "sent" };
      },
    }),
  ];
}
