import { isAtSite } from "../../../shared/leads/keys.ts";
import type { OutreachSendContext, OutreachSendRequest } from "../../../shared/leads/outreach.ts";
import { clean } from "../database/values.ts";

type Check = [passes: (job: OutreachSendContext, mail: OutreachSendRequest) => boolean, refusal: string];

/** In this order: the first that fails gives the reason. */
const CHECKS: Check[] = [
  [(job) => job.sendMode === "auto_send_safe", "本批次选择了先审核再发送，自动发信已被安全策略拦截"],
  // The user may have thrown the company away since the run began.
  [(job) => job.trashedAt === null, "企业已移入回收站，不再自动发信"],
  [
    (job) => job.jobStatus === "completed" && job.draftStatus !== null,
    "企业资料或开发信尚未完成安全校验，请先人工审核",
  ],
  [
    (job) => job.profileConfidence === "high" && job.evidenceCount > 0,
    "企业资料可信度或来源不足，已转为人工审核",
  ],
  [
    (job) => job.recipientVerified,
    "收件邮箱未被标记为已核验，或者没有在本次读过的网页上出现，已转为人工审核",
  ],
  [goesToDraftRecipientAlone, "收件人和已核验草稿不一致，已转为人工审核"],
  [
    (job) => isAtSite(normalizeEmail(job.recipientEmail), job.primaryDomain || job.websiteUrl),
    "收件邮箱域名与企业官网不一致，已转为人工审核",
  ],
  [saysOnlyWhatDraftSays, "待发送内容和已校验草稿不一致，已转为人工审核"],
  [(_, mail) => !mail.announcesFile, "开发信说有附件，而自动发送的不带附件，已转为人工审核"],
  [(job) => job.lastMailAt === null, "该企业已收到过用户的邮件，是否再次发信由用户决定，已转为人工审核"],
  [(_, mail) => mail.isSigned, "用户还没有设置邮件签名，没有签名的开发信不自动发送，已转为人工审核"],
];

/** What a mail of an outreach job must meet for the agent to send it without the user. */
export class LeadOutreachSendPolicy {
  assertAllowed(context: OutreachSendContext, mail: OutreachSendRequest): void {
    for (const [passes, refusal] of CHECKS) if (!passes(context, mail)) throw new Error(refusal);
  }
}

function names(mail: OutreachSendRequest, address: string | null): boolean {
  const named = normalizeEmail(address);
  return named !== "" && mail.recipients.some((recipient) => normalizeEmail(recipient) === named);
}

function goesToDraftRecipientAlone(job: OutreachSendContext, mail: OutreachSendRequest): boolean {
  return mail.recipients.filter(normalizeEmail).length === 1 && names(mail, job.recipientEmail);
}

/** A mail program shows the HTML part in place of the text, so that would be content nobody has checked. */
function saysOnlyWhatDraftSays(job: OutreachSendContext, mail: OutreachSendRequest): boolean {
  return !mail.hasHtml && !mail.hasAttachments && saysWhatDraftSays(job, mail);
}

function saysWhatDraftSays(job: OutreachSendContext, mail: OutreachSendRequest): boolean {
  return clean(mail.subject) === clean(job.draftSubject) && clean(mail.text) === clean(job.draftBody);
}

/** Also with files that the user has had added. */
export function sendsDraft(job: OutreachSendContext, mail: OutreachSendRequest): boolean {
  return names(mail, job.recipientEmail) && saysWhatDraftSays(job, mail);
}

function normalizeEmail(address: string | null): string {
  return clean(address).toLowerCase();
}
