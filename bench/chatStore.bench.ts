import { useChatStore } from "../frontend/conversations/chat/chatStore.ts";
import type { ChatMessage } from "../shared/conversation.ts";
import { compare } from "./support/compare.ts";

const UPDATES = 5_000;
/** How many pieces of text a fast model sends between two updates of the store. */
const DELTAS = 4;

function openConversation(id: string, length: number): void {
  const messages = Array.from({ length }, (_, number): ChatMessage => {
    const common = {
      id: `${number}`,
      content: `Text ${number}`,
      timestamp: number,
      loopId: `${number >> 1}`,
    };
    return number % 2 === 0
      ? { ...common, role: "user" }
      : { ...common, role: "assistant", toolCalls: [], timeline: [] };
  });
  const conversation = { id, title: id, createdAt: 1, updatedAt: 1, workspacePath: null, messages };
  useChatStore.setState(({ conversations }) => ({
    conversations: { ...conversations, [id]: { ...conversation, status: "running" } },
  }));
}

/** Microseconds for one update of the store, which adds the text of several deltas. */
async function stream(id: string): Promise<number> {
  const { appendTimelineText, flushTokenBuffer, conversations } = useChatStore.getState();
  const answer = conversations[id]?.messages.at(-1)?.id ?? "";
  const start = performance.now();
  for (let update = 0; update < UPDATES; update++) {
    for (let delta = 0; delta < DELTAS; delta++) appendTimelineText(id, answer, "word ");
    flushTokenBuffer();
  }
  return ((performance.now() - start) * 1000) / UPDATES;
}

openConversation("long", 3_000);
openConversation("short", 10);
await compare({
  name: "streaming into 3,000 messages, beside 10 (µs an update)",
  product: () => stream("long"),
  baseline: () => stream("short"),
  atMost: 1.5,
  rounds: 9,
});
