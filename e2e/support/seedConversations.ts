import { commitConversationEvents, replaceConversationIndex } from "../../shared/api/conversations.ts";
import type { ChatMessage, ConversationIndexEntry } from "../../shared/conversation.ts";
import type { TestHost } from "./TestHost.ts";

type Seed = Partial<ConversationIndexEntry> & { id: string; messages?: ChatMessage[] };

/** A question "Question N" and its answer. */
export function turn(number: number, answer: string, details: Partial<ChatMessage> = {}): ChatMessage[] {
  const shared = { timestamp: 1_700_000_000_000 + number, loopId: `loop${number}` };
  return [
    { id: `q${number}`, role: "user", content: `Question ${number}`, ...shared },
    { id: `a${number}`, role: "assistant", content: answer, ...shared, ...details } as ChatMessage,
  ];
}

/**
 * Makes these the host's conversations, the newest first, each titled by its id unless it says otherwise. A page
 * sees them after a reload.
 */
export async function seedConversations(host: TestHost, seeds: Seed[]): Promise<void> {
  const entries: Record<string, ConversationIndexEntry> = {};
  const now = Date.now();
  for (const [age, { messages = [], ...entry }] of seeds.entries()) {
    const time = now - age;
    const defaults = { title: entry.id, createdAt: time, updatedAt: time, workspacePath: null };
    entries[entry.id] = { ...defaults, messageCount: messages.length, ...entry };
    for (let start = 0; start < messages.length; start += 500) {
      const events = messages
        .slice(start, start + 500)
        .map((message) => ({ eventId: message.id, type: "message.upsert" as const, message }));
      const answer = await host.call(commitConversationEvents, { conversationId: entry.id, events });
      if (!answer.success) throw new Error(answer.error.message);
    }
  }
  await host.call(replaceConversationIndex, { entries });
}
