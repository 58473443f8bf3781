import { unlessAborted } from "../../../../shared/unlessAborted.ts";
import { useAuthStore } from "../../../account/authStore.ts";
import { getEnabledKbIds } from "../../../cloud-knowledge/client/getEnabledKbIds.ts";
import { searchAllKnowledgeBase } from "../../../cloud-knowledge/client/knowledgeBaseClient.ts";
import { normalizedHit } from "../../../cloud-knowledge/client/records.ts";
import type { AnswerGrounds, BackendChatOptions } from "../../../run/BackendChatOptions.ts";
import { runBackendChat } from "../../../run/backendChat.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import { answerInstructions } from "./answerFormat.ts";

const PASSAGES = 5;
/** Whoever stands before the screen waits for it. */
const SEARCH_LIMIT_MS = 10_000;

const log = createLogger("KB Screen");

/** Like `runBackendChat`; the answer rests on what the account's knowledge bases have on the question. */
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
  const limit = AbortSignal.timeout(SEARCH_LIMIT_MS);
  const selectedKbIds = useAuthStore.getState().user
    ? await unlessAborted(limit, getEnabledKbIds()).catch((error) => {
        log.warn("Failed to get KB config:", error);
        return [];
      })
    : [];
  if (selectedKbIds.length === 0) return { instructions: answerInstructions([], new Date()) };
  const passages = await unlessAborted(limit, findPassages(question)).catch((error) => {
    log.warn("Pre-search failed:", error);
    return [];
  });
  return { instructions: answerInstructions(passages, new Date()), selectedKbIds };
}

async function findPassages(question: string): Promise<string[]> {
  const { Result, Data, MessageText } = await searchAllKnowledgeBase({ Query: question, TopK: PASSAGES });
  if (Result !== true) {
    log.warn("Pre-search returned error:", MessageText);
    return [];
  }
  const passages = (Data?.List ?? []).map((hit) => normalizedHit(hit).Content.trim()).filter(Boolean);
  if (passages.length === 0) log.warn("Pre-search returned empty result");
  return passages;
}
