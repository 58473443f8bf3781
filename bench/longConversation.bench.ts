// Measures how long a message waits for the model in a conversation that has grown for months, beside a short one.
import { fork } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { TestHost } from "../e2e/support/TestHost.ts";
import { startChatRun } from "../shared/api/chat.ts";
import { compare, median } from "./support/compare.ts";

/**
 * The sentence has 29 characters. repeat() drops the fraction of 1,724.1, which gives 49,996
 * characters.
 */
const LONG_QUESTION = "A customer asks for a price. ".repeat(50_000 / 29);
const MESSAGES = 9;

const model = fork(new URL("./support/plainModel.ts", import.meta.url));
/**
 * The model process sends its address as its first message. Nothing can be asked before that,
 * because each request carries this address.
 */
const [modelAddress] = (await once(model, "message")) as [string];
const host = await TestHost.start();

/** Sends a message, and returns the milliseconds until the answer's first word. */
async function ask(conversationId: string, content: string): Promise<number> {
  const id = randomUUID();
  const provider = {
    id: "bench",
    baseUrl: `${modelAddress}/v1`,
    apiKey: "key",
    apiFormat: "openai-compatible",
  };
  const start = performance.now();
  const response = await fetch(host.apiBase + startChatRun.path, {
    method: "POST",
    headers: {
      "content-type": "application/json",
      accept: "text/event-stream",
      "x-tavoagent-token": host.apiToken,
    },
    body: JSON.stringify({
      threadId: conversationId,
      runId: id,
      messages: [{ id, role: "user", content }],
      forwardedProps: { tavo: { assistantMessageId: id, model: "1", provider, workspacePath: host.home } },
    }),
  });
  let waited = 0;
  // Reads the stream to its end even after the first word, so that one answer is complete before
  // the next message goes to the same conversation. Only the first piece with the word sets the
  // time.
  for await (const bytes of response.body ?? []) {
    if (!waited && Buffer.from(bytes).includes("word")) waited = performance.now() - start;
  }
  return waited;
}

async function conversationOf(turns: number): Promise<string> {
  const id = randomUUID();
  // The turns have to follow one another, since each one adds to the same conversation. 400 of
  // them make about 20 MB of questions, 10 make 0.5 MB.
  for (let turn = 0; turn < turns; turn++) await ask(id, LONG_QUESTION);
  return id;
}

/**
 * These messages stay in the conversation too, but they are few and short beside the questions
 * before them. The median keeps a single slow answer from deciding the result.
 */
async function wait(conversationId: string): Promise<number> {
  const times: number[] = [];
  while (times.length < MESSAGES) times.push(await ask(conversationId, "And now?"));
  return median(times);
}

try {
  const [long, short] = [await conversationOf(400), await conversationOf(10)];
  await compare({
    name: "a message's wait for the model after 400 turns of 50 KB, beside 10",
    atMost: 2,
    product: () => wait(long),
    baseline: () => wait(short),
  });
} finally {
  model.kill();
  await host.dispose();
}
