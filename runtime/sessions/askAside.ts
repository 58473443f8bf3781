import { streamAnswer } from "../loop/streamAnswer.ts";
import type { Message, Model, StreamFunction, StreamOptions, Usage } from "../models/types.ts";

/** One question beside the conversation, without tools. Fails when the model does, and when it is stopped. */
export async function askAside(
  { model, stream }: { model: Model; stream: StreamFunction },
  systemPrompt: string,
  text: string,
  options: Pick<StreamOptions, "reasoningEffort" | "sessionId"> & { signal: AbortSignal },
): Promise<{ text: string; usage: Usage }> {
  const messages: Message[] = [{ role: "user", content: text, timestamp: Date.now() }];
  const maxTokens = Math.min(model.maxTokens, Math.floor(model.contextWindow / 4));
  const { message, error } = await streamAnswer(
    // Nothing of it is sent again, and some vendors take more for what they keep.
    () => stream(model, { systemPrompt, messages }, { ...options, maxTokens, cacheRetention: "none" }),
    options.signal,
  );
  if (error) throw error;
  options.signal.throwIfAborted();
  const parts = message.content.filter((part) => part.type === "text");
  return { text: parts.map((part) => part.text).join(""), usage: message.usage };
}
