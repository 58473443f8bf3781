import { unlessAborted } from "../../../../shared/unlessAborted.ts";
import { useAuthStore } from "../../../account/authStore.ts";
import {
  searchAllKnowledgeBase,
  searchKnowledgeBase,
} from "../../../cloud-knowledge/client/knowledgeBaseClient.ts";
import { isEnabled, listAllKbs } from "../../../cloud-knowledge/client/listAllKbs.ts";
import { type KbInfo, normalizedHit } from "../../../cloud-knowledge/client/records.ts";
import type { AnswerGrounds, BackendChatOptions } from "../../../run/BackendChatOptions.ts";
import { runBackendChat } from "../../../run/backendChat.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import { answerInstructions } from "./answerFormat.ts";

const PASSAGES = 5;
/** How long the knowledge bases may be searched, because a visitor is standing in front of the screen and waiting. */
const SEARCH_LIMIT_MS = 10_000;

const log = createLogger("KB Screen");

/**
 * The passages on which the last answer was based. A follow-up question such as "And what do they cost?" finds nothing
 * by its own words.
 */
let lastAnswered = { from: "", passages: [] as string[] };

/** Like `runBackendChat`, but the answer is based on what the account's knowledge bases say about the question. */
export function runKbScreenChat(
  conversationId: string,
  question: string,
  options: BackendChatOptions = {},
): ReturnType<typeof runBackendChat> {
  return runBackendChat(conversationId, question, {
    ...options,
    origin: { kind: "asker" },
    findGrounds: () => findGrounds(conversationId, question),
  });
}

async function findGrounds(conversationId: string, question: string): Promise<AnswerGrounds> {
  if (!useAuthStore.getState().user) return { instructions: answerInstructions([], new Date()) };
  const limit = AbortSignal.timeout(SEARCH_LIMIT_MS);
  const bases = await unlessAborted(limit, listAllKbs()).catch((error) => {
    log.warn("Failed to get KB config:", error);
    return undefined;
  });
  const selectedKbIds = bases?.filter(isEnabled).map(({ KbId }) => KbId) ?? [];
  if (!bases || selectedKbIds.length === 0) {
    return { instructions: answerInstructions(bases && [], new Date()) };
  }
  const found = await unlessAborted(limit, findPassages(question, bases)).catch((error) => {
    log.warn("Pre-search failed:", error);
    return undefined;
  });
  // The passages for the last question are used again only if the same knowledge bases are still switched on.
  const from = [conversationId, ...selectedKbIds].join();
  const earlier = lastAnswered.from === from ? lastAnswered.passages : [];
  if (found?.length) lastAnswered = { from, passages: found };
  const passages = [...new Set([...(found ?? []), ...earlier])];
  const instructions = answerInstructions(found || earlier.length > 0 ? passages : undefined, new Date());
  return { instructions, selectedKbIds };
}

/** Undefined if the service refuses to search. */
async function findPassages(Query: string, bases: readonly KbInfo[]): Promise<string[] | undefined> {
  const search = { Query, TopK: PASSAGES };
  // Visitors must see nothing from a knowledge base that is switched off. If there is one, each of the others is
  // searched separately, because a hit does not tell where it comes from.
  const answers = bases.some(({ Status }) => Status !== "active")
    ? await Promise.all(bases.filter(isEnabled).map(({ KbId }) => searchKnowledgeBase({ KbId, ...search })))
    : [await searchAllKnowledgeBase(search)];
  const refusal = answers.find(({ Result }) => Result !== true);
  if (refusal) {
    log.warn("Pre-search returned error:", refusal.MessageText);
    return undefined;
  }
  const passages = answers
    .flatMap(({ Data }) => Data?.List ?? [])
    .map((hit) => normalizedHit(hit).Content.trim())
    .filter(Boolean);
  if (passages.length === 0) log.warn("Pre-search returned empty result");
  return passages;
}
