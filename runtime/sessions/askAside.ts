import { streamAnswer } from "../loop/streamAnswer.ts";
import type { Message, Model, StreamFunction, StreamOptions, Usage } from "../models/types.ts";

/** Asks the model outside of the conversation, without tools. Rejects if the model fails or the signal aborts. */
export async function askAside(
  { model, stream }: { model: Model; stream: StreamFunction },
  systemPrompt: string,
  text: string,
  options: Pick<StreamOptions, "reasoningEffort" | "sessionId"> & { signal: AbortSignal },
): Promise<{ text: string; usage: Usage }> {
  const messages: Message[] = [{ role: "user", content: text, timestamp: Date.now() }];
  const maxTokens = Math.min(model.maxTokens, Math.floor(model.contextWindow / 4));
  const { message, error } = await streamAnswer(
    // No cache: this text is never sent again, and some vendors charge more for what they cache.
    () => stream(model, { systemPrompt, messages }, { ...options, maxTokens, cacheRetention: "none" }),
    options.signal,
  );
  if (error) throw error;
  options.signal.throwIfAborted();
  const parts = message.content.filter((part) => part.type === "text");
  return { text: parts.map((part) => part.text).join(""), usage: message.usage };
}
