import { create } from "zustand";

/** Why an answer takes longer: its model has failed and is asked again, or the conversation is summed up for it. */
export type AnswerDelay = "retrying" | "summarizing";

/** What delays each answer at the moment, by the id of its message. */
export const useAnswerDelays = create<Record<string, AnswerDelay | undefined>>()(() => ({}));

export function setAnswerDelay(messageId: string, delay: AnswerDelay | undefined): void {
  if (useAnswerDelays.getState()[messageId] !== delay) useAnswerDelays.setState({ [messageId]: delay });
}
