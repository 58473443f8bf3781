import { Signal } from "../../../shared/Signal.ts";

/** Emits the id of a conversation whose run was stopped before its end. */
export const runStopped = new Signal<string>();

const abortControllers = new Map<string, AbortController>();

/** The controller of the conversation's current run, or of the next one. Its signal ends the run. */
export function getAbortController(conversationId: string): AbortController {
  let controller = abortControllers.get(conversationId);
  if (!controller) {
    controller = new AbortController();
    abortControllers.set(conversationId, controller);
  }
  return controller;
}

export function abortRun(conversationId: string): void {
  abortControllers.get(conversationId)?.abort();
  abortControllers.delete(conversationId);
  runStopped.emit(conversationId);
}

/** The run has ended by itself: the next one gets a controller of its own. */
export function releaseAbortController(conversationId: string): void {
  abortControllers.delete(conversationId);
}
