import { create } from "zustand";

/** By their ids, the answers whose model has failed and is being asked again. */
export const useRetryingAnswers = create<Record<string, boolean>>()(() => ({}));

export function setRetrying(messageId: string, isRetrying: boolean): void {
  if ((useRetryingAnswers.getState()[messageId] ?? false) === isRetrying) return;
  useRetryingAnswers.setState({ [messageId]: isRetrying });
}
