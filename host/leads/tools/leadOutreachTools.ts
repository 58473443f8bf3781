import { makeRawSchema } from "../../../runtime/loop/inputSchema.ts";
import type { BackendToolContext, BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import { clean } from "../database/values.ts";
import type { GetLeads } from "../LeadAccess.ts";
import { readOutreachResult, requiredText } from "./readOutreachResult.ts";

const TEXT = { type: "string" };
const OPTIONAL_TEXT = { ...TEXT, nullable: true };
const listOf = (items: object) => ({ type: "array", items });
const closed = (properties: Record<string, object>, required: string[]) => ({
  type: "object",
  properties,
  required,
  additionalProperties: false,
});

const PROFILE_LISTS = ["target_markets", "purchase_signals", "pain_points", "value_propositions", "tags"];

const PROFILE = closed(
  {
    company_summary: TEXT,
    business_type: OPTIONAL_TEXT,
    founded_year: OPTIONAL_TEXT,
    employee_range: OPTIONAL_TEXT,
    headquarters: OPTIONAL_TEXT,
    buyer_profile: OPTIONAL_TEXT,
    ...Object.fromEntries(PROFILE_LISTS.map((name) => [name, listOf(TEXT)])),
    main_products: listOf(closed({ name: TEXT, category: TEXT, description: TEXT }, ["name"])),
    confidence: { type: "string", enum: ["low", "medium", "high"] },
    evidence: listOf(closed({ field: TEXT, source_url: TEXT, note: TEXT }, ["field", "source_url"])),
  },
  ["company_summary", ...PROFILE_LISTS, "main_products", "confidence", "evidence"],
);

const PRIMARY_PRODUCT = {
  ...closed({ name: TEXT, image_url: OPTIONAL_TEXT, source_url: OPTIONAL_TEXT }, ["name"]),
  nullable: true,
};

const DRAFT = closed(
  {
    language: TEXT,
    recipient_name: OPTIONAL_TEXT,
    recipient_email: OPTIONAL_TEXT,
    subject: TEXT,
    body: TEXT,
    rationale: OPTIONAL_TEXT,
  },
  ["language", "subject", "body"],
);

/** The tools with which the agent reports on the jobs of an outreach campaign. Neither of them sends mail. */
export function createLeadOutreachTools(
  { request }: BackendToolContext,
  getLeads: GetLeads,
): BackendToolSpec[] {
  return [
    {
      name: "lead_outreach_save_result",
      description:
        "保存当前客户自动开发任务的标准企业档案、主产品图和个性化开发信草稿。每个任务只调用一次；该工具不会发送邮件。",
      parameters: makeRawSchema(
        {
          job_id: { ...TEXT, description: "提示词中给出的开发任务 ID" },
          company_id: { ...TEXT, description: "提示词中给出的公司 ID" },
          profile: PROFILE,
          primary_product: PRIMARY_PRODUCT,
          draft: DRAFT,
          needs_review: { type: "boolean", description: "关键事实或收件人不确定时设为 true" },
        },
        ["job_id", "company_id", "profile", "draft"],
      ),
      reach: ({ job_id }) => ({ keeps: clean(job_id) }),
      async execute(input) {
        const result = readOutreachResult(input);
        const leads = await getLeads();
        const { id, status } = await leads.write((service) =>
          service.database.saveOutreachResult(result, request.conversationId),
        );
        return { saved: true, jobId: id, status, note: "开发信已保存为待审核草稿，未发送邮件。" };
      },
    },
    {
      name: "lead_outreach_mark_sent",
      description: "仅在 email_send 已成功返回后，标记当前客户的开发信已经发送。不得在发送前调用。",
      parameters: makeRawSchema(
        {
          job_id: { ...TEXT, description: "当前开发任务 ID" },
          company_id: { ...TEXT, description: "当前公司 ID" },
        },
        ["job_id", "company_id"],
      ),
      reach: ({ job_id }) => ({ keeps: clean(job_id) }),
      async execute(input) {
        const [jobId, companyId] = [
          requiredText(input.job_id, "job_id"),
          requiredText(input.company_id, "company_id"),
        ];
        const leads = await getLeads();
        const draft = leads.read.database.getCompanyOverview(companyId)?.outreachDraft;
        if (draft?.jobId !== jobId) throw new Error("Outreach draft not found");
        // The host marks a draft as sent as soon as its mail has left, so this tool only looks at the mark. If it
        // believed the model, and the mail had not left, the user could no longer send the draft.
        if (draft.status === "unconfirmed")
          throw new Error("服务器没有确认这封开发信，不能标记为已发送；由用户核实后在企业详情里决定");
        if (draft.status !== "sent") throw new Error("这封开发信没有发出，仍是草稿，不能标记为已发送");
        return { marked: true, jobId, status: "sent" };
      },
    },
  ];
}
