import { unlessAborted } from "../../../../shared/unlessAborted.ts";
import { useAuthStore } from "../../../account/authStore.ts";
import { getEnabledKbs } from "../../../cloud-knowledge/client/getEnabledKbs.ts";
import { searchKnowledgeBase } from "../../../cloud-knowledge/client/knowledgeBaseClient.ts";
import { normalizedHit } from "../../../cloud-knowledge/client/records.ts";
import type { AnswerGrounds, BackendChatOptions } from "../../../run/BackendChatOptions.ts";
import { runBackendChat } from "../../../run/backendChat.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import { answerInstructions } from "./answerFormat.ts";

/** Of each knowledge base, and of all together. */
const PASSAGES = 5;
const MOST_PASSAGES = 10;
/** Whoever stands before the screen waits for it. A fair's network often fails once. */
const SEARCH_LIMIT_MS = 5_000;
const ATTEMPTS = 2;

const log = createLogger("KB Screen");

/** Like `runBackendChat`; the answer rests on what the knowledge bases that are switched on have on the question. */
export function runKbScreenChat(
  conversationId: string,
  question: string,
  options: BackendChatOptions = {},
): ReturnType<typeof runBackendChat> {
  return runBackendChat(conversationId, question, {
    ...options,
    origin: { kind: "asker" },
    findGrounds: () => findGrounds(question),
  });
}

async function findGrounds(question: string): Promise<AnswerGrounds> {
  if (!useAuthStore.getState().user) return { instructions: answerInstructions("no knowledge", new Date()) };
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    try {
      return await unlessAborted(AbortSignal.timeout(SEARCH_LIMIT_MS), search(question));
    } catch (error) {
      log.warn("The knowledge bases could not be searched:", error);
    }
  }
  return { instructions: answerInstructions("out of reach", new Date()) };
}

async function search(question: string): Promise<AnswerGrounds> {
  const bases = await getEnabledKbs();
  const found = await Promise.all(bases.map(({ KbId }) => findPassages(KbId, question)));
  // The best of each first: nothing tells which of two bases has the better one.
  const ranked = Array.from({ length: PASSAGES }, (_, rank) => found.flatMap((one) => one[rank] ?? []));
  const passages = ranked.flat().slice(0, MOST_PASSAGES);
  return {
    instructions: answerInstructions(bases.length > 0 ? passages : "no knowledge", new Date()),
    selectedKbIds: bases.map(({ KbId }) => KbId),
  };
}

async function findPassages(KbId: string, Query: string): Promise<string[]> {
  const { Result, Data, MessageText } = await searchKnowledgeBase({ KbId, Query, TopK: PASSAGES });
  if (Result !== true) throw new Error(String(MessageText || "The service did not search"));
  return (Data?.List ?? []).map((hit) => normalizedHit(hit).Content.trim()).filter(Boolean);
}
