import type { BridgeRequest, RuntimeToolRequest, UsageEventValue } from "../../shared/runEvents.ts";
import { Signal } from "../../shared/Signal.ts";

/**
 * A tool on the host asks the page to do something. If no listener answers, the host reports a failure to the tool
 * after a while.
 */
export const runtimeToolRequested = new Signal<BridgeRequest<RuntimeToolRequest>>();

/**
 * A tool call has succeeded. It may have changed something that the page keeps a copy of, such as the scheduled tasks.
 */
export const toolCallSucceeded = new Signal<{ name: string; input: unknown; workspacePath: string }>();

export interface ReportedUsage {
  conversationId: string;
  model: string;
  usage: UsageEventValue;
}

/** A model call of a run has ended, and its token counts are known. */
export const usageReported = new Signal<ReportedUsage>();

/**
 * A turn has ended without being stopped, and its caller did not set `isAnnouncedByCaller`: the user has yet to be
 * told.
 */
export const turnCompleted = new Signal<{ conversationId: string; hasFailed: boolean }>();

export const MEMORY_CHANGED_EVENT = "tavo-memory-changed";

/** Tells the views that show the agent's memory that it has changed. */
export function announceMemoryChange(workspacePath: string | undefined): void {
  const detail = { workspacePath: workspacePath ?? null };
  globalThis.dispatchEvent?.(new CustomEvent(MEMORY_CHANGED_EVENT, { detail }));
}
