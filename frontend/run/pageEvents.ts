import type { BridgeRequest, RuntimeToolRequest, UsageEventValue } from "../../shared/runEvents.ts";
import { Signal } from "../../shared/Signal.ts";

/** A tool asks the page for work. When nobody answers, the host tells the tool so after a while. */
export const runtimeToolRequested = new Signal<BridgeRequest<RuntimeToolRequest>>();

/** A tool may have changed what the page keeps a copy of. */
export const toolCallSucceeded = new Signal<{ name: string; input: unknown; workspacePath: string }>();

export interface ReportedUsage {
  conversationId: string;
  model: string;
  usage: UsageEventValue;
}

/** A model has ended one of its answers in a run. */
export const usageReported = new Signal<ReportedUsage>();

/** A turn has ended without being stopped, and whoever began it does not tell of that himself. */
export const turnCompleted = new Signal<{ conversationId: string; hasFailed: boolean }>();

export const MEMORY_CHANGED_EVENT = "tavo-memory-changed";

/** Tells the views of memory, by a page event, that somebody has written into it. */
export function announceMemoryChange(workspacePath: string | undefined): void {
  const detail = { workspacePath: workspacePath ?? null };
  globalThis.dispatchEvent?.(new CustomEvent(MEMORY_CHANGED_EVENT, { detail }));
}
