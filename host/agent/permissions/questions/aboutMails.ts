import { type AccountConsent, aboutAccounts } from "../AccountConsent.ts";
import { MOST_NAMED } from "../companiesIn.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import type { MailConsent } from "../MailConsent.ts";
import type { FindQuestions } from "../Question.ts";

const ONLY_NAMED =
  "邮件没有发出：现在没有人能批准，只能发到用户本人写明的地址。在回答中说明没有发给谁；用户本人在聊天中写出这个地址后再发，定时任务则由他在该任务的设置中允许";

export function aboutMails(
  run: JudgedRun,
  mailConsent: Pick<MailConsent, "covers" | "imitatedBy" | "allow" | "allowTask" | "refuse">,
  accountConsent: AccountConsent,
): FindQuestions {
  return async ({ toolCallId, reach: { sends = [] } }) => {
    const attachments = sends.flatMap((mail) => mail.attachments);
    const texts = [...sends.map(({ text }) => text), run.writtenInto(attachments)];
    const accounts = await accountConsent.othersIn(texts);
    if (accounts.length === 0 && run.rights.mailsAnybody) return [];
    const companies = await run.companiesIn(sends.map(({ text }) => text).join("\n"));
    if (await mailConsent.covers(sends, { accounts, companies })) return [];
    const recipients = sends.flatMap((mail) => mail.recipients);
    const names = recipients.join("、");
    const title = sends.map((mail) => mail.subject).join("；");
    const imitated = await mailConsent.imitatedBy(sends);
    const namesOthers = companies.length > MOST_NAMED;
    const about = { recipients, subject: title, attachments, accounts, imitated, namesOthers };
    if (sends.some(({ isOfTask }) => isOfTask)) {
      const description = `允许定时任务${title && `「${title}」`}发邮件给 ${names}`;
      const onApproval = () => mailConsent.allowTask(recipients);
      return [{ description, subject: { kind: "task-mail", ...about }, isOptional: true, onApproval }];
    }
    const files = attachments.length > 0 ? `，附件：${attachments.join("、")}` : "";
    const alike = imitated.length > 0 ? `，收件地址只是像 ${imitated.join("、")}，并不是它` : "";
    const { note, unasked = ONLY_NAMED } = aboutAccounts(accounts);
    return [
      {
        description: `发送邮件给 ${names}，主题：${title}${alike}${files}${note}`,
        subject: { kind: "mail", ...about },
        unasked,
        onApproval: async () => {
          await accountConsent.allow(accounts);
          mailConsent.allow(toolCallId, sends, () => run.messages);
        },
        onRefusal: () => mailConsent.refuse(sends),
      },
    ];
  };
}
