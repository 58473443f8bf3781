import type { Message } from "../../../runtime/models/types.ts";
import type { AllowedAccounts } from "./AllowedAccounts.ts";
import { accountsIn } from "./accountsIn.ts";
import { isIn, notIn } from "./changedAddresses.ts";
import type { JudgedRun } from "./JudgedRun.ts";

/** Others hear of a bank account only what the user has written or allowed: a buyer would pay the stranger who has named it. */
export class AccountConsent {
  readonly #run: JudgedRun;
  readonly #allowed: Pick<AllowedAccounts, "read" | "allow" | "refuse">;
  /** Each with the first answer of the model that was to pass it on. */
  readonly #seen = new Map<string, Message | undefined>();

  constructor(run: JudgedRun, allowed: Pick<AllowedAccounts, "read" | "allow" | "refuse">) {
    this.#run = run;
    this.#allowed = allowed;
  }

  /** In texts, and in files as they are now. */
  async othersIn(texts: (string | undefined)[], files: readonly string[] = []): Promise<string[]> {
    if (texts.length + files.length === 0) return [];
    const { allowed, refused } = await this.#allowed.read();
    const written = [...texts, this.#run.written()].join("\n");
    const canBeOthers = hasLongNumber(written) && (await this.#run.canObeyOthers());
    if (!canBeOthers && refused.length === 0) return [];
    const leaving = [...texts, ...(await this.#run.contentsOf(files))].join("\n");
    // A script can name the number alone, and the document what it is.
    const named = canBeOthers ? accountsIn(`${leaving}\n${written}`).filter(isIn(written)) : [];
    const others = named.filter(notIn(...(await this.#run.wishes()), ...refused));
    return [...others, ...refused].filter(isIn(leaving)).filter(notIn(...allowed));
  }

  /** Until the model has read what became of its answer: that may write to ten customers. */
  areNew(accounts: string[] = []): boolean {
    const answer = this.#run.messages.findLast(({ role }) => role === "assistant");
    for (const one of accounts) if (!this.#seen.has(one)) this.#seen.set(one, answer);
    return accounts.some((one) => this.#seen.get(one) === answer);
  }

  allow(accounts: string[]): Promise<void> {
    return this.#allowed.allow(accounts);
  }

  refuse(accounts: string[]): Promise<void> {
    return this.#allowed.refuse(accounts);
  }
}

/** Without one the files need not be read, which takes seconds for a long list. Folders are named by the day. */
const hasLongNumber = (text: string) => /\d(?:[ -]?\d){7,}/.test(text.replace(/20\d\d-\d\d-\d\d/g, ""));

/** For the question whether a text with them may leave, and for the model where nobody can be asked. */
export function aboutAccounts(accounts: string[]): { note: string; unasked?: string } {
  if (accounts.length === 0) return { note: "" };
  return {
    note: `，其中的银行账号用户没有同意过：${accounts.join("、")}`,
    unasked: "没有发出：现在没有人能批准，银行账号只能用用户本人在聊天或任务中写出的。在回答中说明这一点",
  };
}
