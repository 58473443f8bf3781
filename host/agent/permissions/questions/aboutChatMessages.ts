import { type AccountConsent, aboutAccounts } from "../AccountConsent.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import type { FindQuestions } from "../Question.ts";

const ONLY_CHOSEN =
  "现在没有人可以批准：只能发给用户本人，或用户在“设置 → 聊天渠道”（Settings → Chat channels）中选定的默认接收人。要发给别人，请用户在 TavoAgent 的窗口里对你说";

/** Once the user has allowed one, the run's others leave too, as with mail. */
export function aboutChatMessages({ rights }: JudgedRun, accountConsent: AccountConsent): FindQuestions {
  let maySend = rights.mailsAnybody;
  /** To whom the user has not let one go. */
  const refused = new Set<string>();
  return async ({ reach: { posts } }) => {
    const recipients = [...((await posts?.findOthers()) ?? [])];
    if (!posts || recipients.length === 0) return [];
    const { text } = posts;
    const accounts = await accountConsent.othersIn([text]);
    if (maySend && accounts.length === 0 && !recipients.some((one) => refused.has(one))) return [];
    const { note, unasked = ONLY_CHOSEN } = aboutAccounts(accounts);
    return [
      {
        description: `通过聊天渠道发消息给 ${recipients.join("、")}${note}：${text}`,
        subject: { kind: "chat-message", recipients, text, accounts },
        unasked,
        onApproval: async () => {
          await accountConsent.allow(accounts);
          maySend = true;
          for (const one of recipients) refused.delete(one);
        },
        onRefusal: () => {
          for (const one of recipients) refused.add(one);
        },
      },
    ];
  };
}
