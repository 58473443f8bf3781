import { type AccountConsent, aboutAccounts } from "../AccountConsent.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import type { FindQuestions } from "../Question.ts";

const ONLY_CHOSEN =
  "现在没有人可以批准：只能发给用户本人，或用户在“设置 → 聊天渠道”（Settings → Chat channels）中选定的默认接收人。要发给别人，请用户在 TavoAgent 的窗口里对你说";

/** The user reads each of them: only he notices that a price goes to the wrong customer. */
export function aboutChatMessages({ rights }: JudgedRun, accountConsent: AccountConsent): FindQuestions {
  /** A careless model repeats its calls. */
  const allowed = new Set<string>();
  return async ({ reach: { posts } }) => {
    const recipients = [...((await posts?.findOthers()) ?? [])];
    if (!posts || recipients.length === 0) return [];
    const { text } = posts;
    const message = JSON.stringify([recipients, text]);
    const accounts = await accountConsent.othersIn([text]);
    if (accounts.length === 0 && (rights.mailsAnybody || allowed.has(message))) return [];
    const { note, unasked = ONLY_CHOSEN } = aboutAccounts(accounts);
    return [
      {
        description: `通过聊天渠道发消息给 ${recipients.join("、")}${note}：${text}`,
        subject: { kind: "chat-message", recipients, text, accounts },
        unasked,
        onApproval: async () => {
          await accountConsent.allow(accounts);
          allowed.add(message);
        },
        onRefusal: () => accountConsent.refuse(accounts),
      },
    ];
  };
}
