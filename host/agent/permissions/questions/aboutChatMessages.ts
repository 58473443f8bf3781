import type { ChatPost } from "../../../../runtime/loop/Reach.ts";
import type { Message } from "../../../../runtime/models/types.ts";
import { type AccountConsent, aboutAccounts } from "../AccountConsent.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import type { FindQuestions } from "../Question.ts";

const ONLY_CHOSEN =
  "现在没有人可以批准：只能发给用户本人，或用户在“设置 → 聊天渠道”（Settings → Chat channels）中选定的默认接收人。要发给别人，请用户在 TavoAgent 的窗口里对你说";

const AS_ABOVE = "没有发出：和前面那条一起问过用户，结果相同";

interface JudgedPost {
  recipients: string[];
  text: string;
  accounts: string[];
}

/**
 * One question is about all messages of an answer. The user reads who gets what: only he notices that a price goes to the
 * wrong customer.
 */
export function aboutChatMessages(run: JudgedRun, accountConsent: AccountConsent): FindQuestions {
  /** A careless model repeats its calls. */
  const allowed = new Set<string>();
  /** Those that he has kept back, and the answer that has sent them. */
  const refused = new Map<string, Message | undefined>();

  async function openIn({ text, findOthers }: ChatPost): Promise<JudgedPost[]> {
    const recipients = [...(await findOthers())];
    if (recipients.length === 0) return [];
    const accounts = await accountConsent.othersIn([text]);
    const mayLeave = run.rights.mailsAnybody || allowed.has(keyOf({ recipients, text }));
    return accounts.length === 0 && mayLeave ? [] : [{ recipients, text, accounts }];
  }

  return async ({ reach: { posts }, reachOf }) => {
    const [own] = posts ? await openIn(posts) : [];
    if (!own) return [];
    const { note, unasked = ONLY_CHOSEN } = aboutAccounts(own.accounts);
    const description = `通过聊天渠道发消息给 ${own.recipients.join("、")}${note}：${own.text}`;
    const answer = run.messages.findLast((message) => message.role === "assistant");
    if (answer && refused.get(keyOf(own)) === answer)
      return [{ description, isMinor: true, unasked: AS_ABOVE }];
    const calls = answer?.content.filter((part) => part.type === "toolCall") ?? [];
    const all = await Promise.all(calls.flatMap((call) => reachOf(call).posts ?? []).map(openIn));
    // A stranger's bank account does not leave with the yes to a greeting.
    const isDelicate = (post: JudgedPost) => post.accounts.length > 0;
    const open = all.flat().filter((post) => isDelicate(post) === isDelicate(own));
    const accounts = [...new Set(open.flatMap((post) => post.accounts))];
    return [
      {
        description,
        subject: { kind: "chat-message", messages: byText(open), accounts },
        unasked,
        onApproval: async () => {
          await accountConsent.allow(accounts);
          for (const post of open) allowed.add(keyOf(post));
        },
        onRefusal: async () => {
          for (const post of open) refused.set(keyOf(post), answer);
          await accountConsent.refuse(accounts);
        },
      },
    ];
  };
}

const keyOf = ({ recipients, text }: Pick<JudgedPost, "recipients" | "text">) =>
  JSON.stringify([recipients, text]);

/** A notice to many is read once. */
function byText(posts: JudgedPost[]) {
  return [...Map.groupBy(posts, ({ text }) => text)].map(([text, same]) => ({
    text,
    recipients: [...new Set(same.flatMap(({ recipients }) => recipients))],
  }));
}
