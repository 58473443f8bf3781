import { create } from "zustand";
import { readUsageHistory } from "../../../shared/api/conversations.ts";
import { pageStorage } from "../../conversations/storage/pageStorage.ts";
import type { ReportedUsage } from "../../run/pageEvents.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import { packUsage, type StoredUsage, unpackUsage } from "./storedUsage.ts";
import {
  addTo,
  aggregateConversationTotals,
  EMPTY_CONVERSATION_USAGE,
  localUsageDate,
  mergeConversationTotals,
  type UsageCounts,
  withHostHistory,
  withTurn,
} from "./usageRecords.ts";

const log = createLogger("usageStats");

const STORAGE_KEY = "tavo-usage-stats";
const SAVE_DELAY_MS = 2000;

interface Turn extends Omit<UsageCounts, "requests"> {
  /** The conversation's id. */
  sessionId: string;
  model: string;
}

interface UsageStatsStore extends StoredUsage {
  /** How each conversation's context is made up, as its latest run reported it. */
  contextBreakdowns: Record<string, unknown>;
  recordTurn(turn: Turn): void;
  /** Takes over what the host has counted. If the host cannot be asked, the records stay as they are. */
  fetchFromServer(): Promise<void>;
  setContextBreakdown(conversationId: string, contextBreakdown: unknown): void;
}

/**
 * One set for each pending `fetchFromServer`: the conversations that have had a turn since it began. The host's answer
 * may lack these turns, so it must not replace the page's entries for them.
 */
const outdatedIn = new Set<Set<string>>();

/** The tokens used, by day, model and conversation. `records` is in no order. */
export const useUsageStatsStore = create<UsageStatsStore>((set) => ({
  ...unpackUsage(pageStorage.getItem(STORAGE_KEY)),
  contextBreakdowns: {},

  recordTurn({ sessionId: conversationId, model, ...tokens }) {
    if (tokens.inputTokens === 0 && tokens.outputTokens === 0) return;
    const counts = { requests: 1, ...tokens };
    for (const outdated of outdatedIn) outdated.add(conversationId);
    set(({ records, conversationTotals }) => ({
      records: withTurn(records, localUsageDate(), {
        usageSchemaVersion: 2,
        conversationId,
        model,
        ...counts,
      }),
      conversationTotals: {
        ...conversationTotals,
        [conversationId]: addTo(
          { ...(conversationTotals[conversationId] ?? EMPTY_CONVERSATION_USAGE) },
          counts,
        ),
      },
    }));
  },

  async fetchFromServer() {
    const outdated = new Set<string>();
    outdatedIn.add(outdated);
    try {
      const history = await callRoute(readUsageHistory, {});
      if (history.length === 0) return;
      set((state) => {
        const records = withHostHistory(state.records, history, outdated);
        const conversationTotals = mergeConversationTotals(
          state.conversationTotals,
          aggregateConversationTotals(records),
        );
        return { records, conversationTotals };
      });
    } catch (error) {
      log.warn("The host's usage history could not be read", error);
    } finally {
      outdatedIn.delete(outdated);
    }
  },

  setContextBreakdown: (conversationId, contextBreakdown) =>
    set(({ contextBreakdowns }) => ({
      contextBreakdowns: { ...contextBreakdowns, [conversationId]: contextBreakdown },
    })),
}));

/** Counts the tokens of a model's answer, as its run reports them. */
export function recordReportedUsage({ conversationId, model, usage }: ReportedUsage): void {
  const { recordTurn, setContextBreakdown } = useUsageStatsStore.getState();
  const { cacheReadInputTokens: cacheReadTokens = 0, cacheCreationInputTokens: cacheCreationTokens = 0 } =
    usage;
  recordTurn({
    sessionId: conversationId,
    model,
    // The run's `inputTokens` include the cached tokens, while ours do not.
    inputTokens: Math.max(0, usage.inputTokens - cacheReadTokens - cacheCreationTokens),
    outputTokens: usage.outputTokens,
    cacheReadTokens,
    cacheCreationTokens,
  });
  if (usage.contextBreakdown !== undefined) setContextBreakdown(conversationId, usage.contextBreakdown);
}

let saveTimer: ReturnType<typeof setTimeout> | undefined;

function save(): void {
  if (saveTimer === undefined) return;
  clearTimeout(saveTimer);
  saveTimer = undefined;
  pageStorage.setItem(STORAGE_KEY, packUsage(useUsageStatsStore.getState()));
}

useUsageStatsStore.subscribe(({ records }, before) => {
  if (records !== before.records) saveTimer ??= setTimeout(save, SAVE_DELAY_MS);
});
onFlush(save);
