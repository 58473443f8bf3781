import type { OutreachCampaign, OutreachSendMode } from "../../../shared/leads/outreach.ts";
import { getLocale } from "../../shell/i18n/language.ts";

const SENDING: Record<OutreachSendMode, string> = {
  review_first: "不要发送任何邮件，我会在企业详情里审核后自己发送。",
  auto_send_safe:
    "任务状态为 completed、可信度为 high、邮箱已核验且属于官网域名时，用 email_send 发出草稿：只发给草稿的收件人，subject 和 text 与草稿一字不差，" +
    "不带抄送、HTML 和附件；成功后调用 lead_outreach_mark_sent。被安全校验拒绝的留给我审核，不要重试，也不要换用其他发信途径。",
};

/** The first message of a campaign's run. It is enough by itself: the user may have switched the skill off. */
export function buildOutreachKickoff({ id, title, sendMode, jobs }: OutreachCampaign): string {
  // Names come from strangers. In quotes they cannot pass for a line of the request.
  const companies = jobs.map(
    (job) => `- ${JSON.stringify(job.companyName)}　job_id: ${job.id}　company_id: ${job.companyId}`,
  );
  return [
    `请执行客户开发任务 ${JSON.stringify(title)}（${id}），发送方式：${sendMode}。如有 one-click-outreach 技能，先阅读它。对下列每家企业依次完成：`,
    "",
    "1. 用 lead_sqlite 读取客户库已有资料，再到官网和公开信息中核实，不要编造事实。",
    "2. 只有在企业自己的官网上亲眼看到收件邮箱，才把它标记为已核验：向 agent_lead_channels 插入 company_id、namespace 'email'、kind 'email'、value 和 is_verified 1。",
    "3. 用收件人的语言写一封简短的个性化纯文本开发信，调用一次 lead_outreach_save_result 保存档案、依据和草稿；关键事实或收件人不确定时设 needs_review。",
    `4. ${SENDING[sendMode]}`,
    "",
    ...companies,
    "",
    `全部完成后，用${getLocale() === "zh-CN" ? "中文" : "英文"}逐家汇报结果。`,
  ].join("\n");
}
