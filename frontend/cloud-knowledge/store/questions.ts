import type { AccountApiEnvelope } from "../../account/accountClient.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";

type Question = "bases" | "account" | "documents" | "detail" | "chunks" | "search" | "upload";

const latest = new Map<Question, symbol>();

/**
 * Call it before asking the service. The returned function tells whether the answer is still wanted: not after the same
 * question was asked again, nor after `forget`.
 */
export function begin(question: Question): () => boolean {
  const mine = Symbol(question);
  latest.set(question, mine);
  return () => latest.get(question) === mine;
}

export function forget(...questions: Question[]): void {
  for (const question of questions) latest.delete(question);
}

export function forgetAll(): void {
  latest.clear();
}

/** The request has succeeded if there is no `error`, which is a message for the user. */
interface Outcome<Data> {
  data?: Data | null | undefined;
  error?: string;
}

export function outcomeOf<Data>(
  answer: Promise<AccountApiEnvelope<Data>>,
  refusal = getTexts(cloudKnowledgeTexts).store.refused,
): Promise<Outcome<Data>> {
  return answer.then(
    ({ Result, Data: data, MessageText }) =>
      Result === true ? { data } : { error: String(MessageText || refusal) },
    (error: Error) => ({ error: error.message }),
  );
}

/** Waits for an answer that is of no use without its data: one without data counts as an error. */
export async function payloadOf<Data>(
  answer: Promise<AccountApiEnvelope<Data>>,
): Promise<{ data: Data; error?: undefined } | { data?: undefined; error: string }> {
  const { data, error } = await outcomeOf(answer);
  return data ? { data } : { error: error ?? getTexts(cloudKnowledgeTexts).store.refused };
}
