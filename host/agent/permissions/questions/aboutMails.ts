import type { OutgoingMail } from "../../../../runtime/loop/Reach.ts";
import { baseName } from "../../../../shared/fileNames.ts";
import { type AccountConsent, aboutAccounts } from "../AccountConsent.ts";
import { costHeadingsIn } from "../costHeadings.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import type { MailConsent } from "../MailConsent.ts";
import type { FindQuestions } from "../Question.ts";

const LONGEST_OPENING = 160;

const ONLY_NAMED =
  "邮件没有发出：现在没有人能批准，只能发到用户本人写明的地址。在回答中说明没有发给谁；用户本人在聊天中写出这个地址后再发，定时任务则由他在该任务的设置中允许";

const MAYBE_FALSE = "邮件没有发出。在回答中说明没有发给谁，请用户先按已有的电话核实对方，再自己回复";

const NOT_THEIRS =
  "邮件没有发出：别的客户的事与收件人无关，就删去后再发；他办事需要（如货代、工厂），或者这不是客户的名字，就原样再发一次";

const NOT_UNSEEN =
  "邮件没有发出：没有用户看过的信，不能提到别的客户。删去后再发；不能删去，就在回答中说明没有发给谁";

export function aboutMails(
  run: JudgedRun,
  mailConsent: Pick<MailConsent, "judge" | "allow" | "allowTask" | "refuse">,
  accountConsent: AccountConsent,
): FindQuestions {
  /** The model mostly corrects such a slip itself. A file that it takes out of one mail may still be in the next. */
  const toldOf = new Set<string>();
  return async ({ toolCallId, reach: { sends = [] } }) => {
    if (sends.length === 0) return [];
    const attachments = sends.flatMap((mail) => mail.attachments);
    const texts = sends.map(({ text }) => text);
    const accounts = await accountConsent.othersIn(texts, attachments);
    const mails = await Promise.all(sends.map((mail) => withEnclosed(mail, run)));
    const judged = await mailConsent.judge(mails, accounts, run.messages);
    const recipients = sends.flatMap((mail) => mail.recipients);
    const keyOf = (name: string) => JSON.stringify([name, judged.enclosed.includes(name) && recipients]);
    const isUnseen = run.rights.isUnattended && run.rights.mailsAnybody && !judged.mayLeave;
    const slips = judged.slips.filter((one) => isUnseen || !toldOf.has(keyOf(one)));
    for (const one of slips) toldOf.add(keyOf(one));
    if (slips.length > 0) {
      const description = `信或附件中提到了 ${slips.join("、")}`;
      return [{ description, isMinor: true, unasked: isUnseen ? NOT_UNSEEN : NOT_THEIRS }];
    }
    const { alike, ...doubts } = judged.doubts;
    const { imitated, prices } = doubts;
    // Whoever lets a task answer anybody has not meant those who pass for his customers.
    const isPlain = accounts.length === 0 && imitated.length === 0;
    if (judged.mayLeave || (isPlain && run.rights.mailsAnybody)) return [];
    const whom = recipients.join("、");
    const title = sends.map((mail) => mail.subject).join("；");
    const costs = await costHeadingsIn(attachments.map(run.place));
    const openings = mails.flatMap(({ enclosed = [] }) => enclosed.map(openingOf));
    const about = { recipients, subject: title, attachments, openings, costs, accounts, ...doubts };
    if (sends.some(({ isOfTask }) => isOfTask)) {
      const description = `允许定时任务${title && `「${title}」`}发邮件给 ${whom}`;
      const onApproval = () => mailConsent.allowTask(recipients);
      return [{ description, subject: { kind: "task-mail", ...about }, isOptional: true, onApproval }];
    }
    const files = attachments.length > 0 ? `，附件：${attachments.join("、")}` : "";
    const looks = imitated.length > 0 ? `，收件地址和 ${imitated.join("、")} 很像，其中一个可能是冒充的` : "";
    const claims = prices.length > 0 ? `，只有来信中提过的价格：${prices.join("、")}` : "";
    const { note, unasked = imitated.length > 0 ? MAYBE_FALSE : ONLY_NAMED } = aboutAccounts(accounts);
    return [
      {
        description: `发送邮件给 ${whom}，主题：${title}${looks}${claims}${files}${note}`,
        subject: { kind: "mail", ...about, alike },
        unasked,
        onApproval: async () => {
          await accountConsent.allow(accounts);
          await mailConsent.allow({ toolCallId, mails, alike, session: () => run.messages });
        },
        onRefusal: async (hasAnswered) => {
          await accountConsent.refuse(accounts);
          await mailConsent.refuse(sends, hasAnswered);
        },
      },
    ];
  };
}

function openingOf(enclosed: string): string {
  const [, ...lines] = enclosed.split("\n").filter((line) => !line.startsWith("## 工作表："));
  const words = lines
    .join(" ")
    .replace(/["#|\s]+/g, " ")
    .trim();
  return words.length > LONGEST_OPENING ? `${words.slice(0, LONGEST_OPENING)}…` : words;
}

/** One customer's invoice soon gets into another one's mail. */
async function withEnclosed(mail: OutgoingMail, run: JudgedRun): Promise<OutgoingMail> {
  const texts = mail.attachments.map(async (file) => `${baseName(file)}\n${(await run.textOf(file)) ?? ""}`);
  return { ...mail, enclosed: await Promise.all(texts) };
}
