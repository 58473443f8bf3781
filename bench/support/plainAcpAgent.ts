// The simplest possible agent for the Agent Client Protocol, as a baseline. The prompt is a number, and the answer has
// that many deltas.
import { Readable, Writable } from "node:stream";
import { agent, ndJsonStream } from "@agentclientprotocol/sdk";

agent({ name: "plain" })
  .onRequest("initialize", () => ({ protocolVersion: 1 }))
  .onRequest("session/new", () => ({ sessionId: crypto.randomUUID() }))
  .onRequest("session/prompt", async ({ params: { sessionId, prompt }, client }) => {
    const content = { type: "text", text: "word " } as const;
    const update = { sessionUpdate: "agent_message_chunk", messageId: crypto.randomUUID(), content } as const;
    for (let left = Number(Object(prompt[0]).text); left > 0; left--) {
      await client.notify("session/update", { sessionId, update });
    }
    return { stopReason: "end_turn" };
  })
  .connect(
    ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin) as ReadableStream<Uint8Array>),
  );
