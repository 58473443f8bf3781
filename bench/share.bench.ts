import { buildShareBundle } from "../frontend/conversations/share/buildShareBundle.ts";
import type { ChatMessage } from "../shared/conversation.ts";
import { redactText } from "../shared/Redactor.ts";
import { compare } from "./support/compare.ts";

const ANSWER =
  "越南市场的**五金工具**进口额增长了 18%。The buyers pay T/T 30 % in advance and prefer small orders.\n\n".repeat(
    12,
  );

function turn(number: number): ChatMessage[] {
  const shared = { timestamp: number, loopId: `loop${number}` };
  const content = `${number} ${ANSWER}`;
  const id = `call${number}`;
  return [
    { id: `q${number}`, role: "user", content: `Find buyers of hand tools, page ${number}`, ...shared },
    {
      id: `a${number}`,
      role: "assistant",
      content,
      toolCalls: [
        {
          id,
          name: "read",
          input: { path: `C:\\Users\\li\\Documents\\buyers-${number}.csv` },
          result: "Hoa Binh,Vietnam,purchasing@hoabinh.example\n".repeat(20),
          isExecuting: false,
        },
      ],
      timeline: [
        { id, type: "tool", stepId: id, toolCallId: id },
        { id: `text${number}`, type: "text", content, status: "final" },
      ],
      ...shared,
    },
  ];
}

// Parsed from JSON, like messages that come from the host.
const messages: ChatMessage[] = JSON.parse(
  JSON.stringify(Array.from({ length: 1000 }, (_, number) => turn(number)).flat()),
);

/**
 * Returns a function that measures the milliseconds of processor time for `work`, so that other programs on the machine
 * matter less.
 */
const timed = (work: () => unknown) => async () => {
  const before = process.threadCpuUsage();
  for (let time = 0; time < 5; time++) await work();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 5000;
};

const conversation = { id: "bench", title: "Bench", createdAt: 0, updatedAt: 0 };
await compare({
  name: "the bundle of 2,000 messages, beside a copy through JSON that is serialised (ms)",
  product: timed(() =>
    buildShareBundle(conversation, messages, { entries: [], read: async () => null }, "/home/li"),
  ),
  baseline: timed(() => JSON.stringify(JSON.parse(JSON.stringify(messages)))),
  atMost: 2,
});

for (const piece of ["eyJ", "eyJeyJeyJeyJeyJ.x.", "-----BEGIN PRIVATE KEY-----\n"]) {
  const redact = (length: number) => {
    const text = piece.repeat(length / piece.length);
    return timed(() => redactText(text));
  };
  await compare({
    name: `redacting 5 MB of ${JSON.stringify(piece)}, beside a tenth of it (ms)`,
    product: redact(5_000_000),
    baseline: redact(500_000),
    atMost: 20,
    rounds: 3,
  });
}
