import type { AccountApiEnvelope } from "../../account/accountClient.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";

type Question = "bases" | "account" | "documents" | "detail" | "chunks" | "search" | "upload";

const latest = new Map<Question, symbol>();

/**
 * Call it before the service is asked. What it gives tells whether the answer is still wanted: not once the same has
 * been asked again, nor after `forget`.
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

/** It has succeeded when there is no `error`, which is in words for the user. */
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

/** For answers that are worth nothing without their payload. */
export async function payloadOf<Data>(
  answer: Promise<AccountApiEnvelope<Data>>,
): Promise<{ data: Data; error?: undefined } | { data?: undefined; error: string }> {
  const { data, error } = await outcomeOf(answer);
  return data ? { data } : { error: error ?? getTexts(cloudKnowledgeTexts).store.refused };
}
