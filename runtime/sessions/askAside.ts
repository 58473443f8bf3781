import { streamAnswer } from "../loop/streamAnswer.ts";
import type { Message, Model, StreamFunction, StreamOptions, Usage } from "../models/types.ts";

interface Question extends Pick<StreamOptions, "reasoningEffort" | "sessionId"> {
  signal: AbortSignal;
  /** By the user: the model thinks little, and a vendor that is busy is not asked again. */
  isAwaited?: boolean | undefined;
}

/** One question beside the conversation, without tools. Fails when the model does, and when it is stopped. */
export async function askAside(
  { model, stream }: { model: Model; stream: StreamFunction },
  systemPrompt: string,
  text: string,
  { isAwaited = false, reasoningEffort, sessionId, ...question }: Question,
): Promise<{ text: string; usage: Usage }> {
  const messages: Message[] = [{ role: "user", content: text, timestamp: Date.now() }];
  const maxTokens = Math.min(model.maxTokens, Math.floor(model.contextWindow / 4));
  const busy = new AbortController();
  const signal = AbortSignal.any([question.signal, busy.signal]);
  const options = {
    signal,
    sessionId,
    maxTokens,
    reasoningEffort: isAwaited && reasoningEffort ? "low" : reasoningEffort,
  };
  const { message, error } = await streamAnswer(
    () => stream(model, { systemPrompt, messages }, options),
    signal,
    undefined,
    () => isAwaited && busy.abort(),
  );
  if (error) throw error;
  signal.throwIfAborted();
  const parts = message.content.filter((part) => part.type === "text");
  return { text: parts.map((part) => part.text).join(""), usage: message.usage };
}
