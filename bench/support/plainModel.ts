// Stands in for a model's vendor. The model's name is a number, and the answer consists of that many short deltas, each
// sent separately.
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setImmediate as nextTurn } from "node:timers/promises";

function chunk(choice: object): string {
  const common = { id: "chatcmpl-1", object: "chat.completion.chunk", created: 1, model: "deltas" };
  return `data: ${JSON.stringify({ ...common, choices: [{ index: 0, finish_reason: null, ...choice }] })}\n\n`;
}

const delta = chunk({ delta: { content: "word " } });
const end = `${chunk({ delta: {}, finish_reason: "stop" })}data: [DONE]\n\n`;

const server = createServer(async (request, response) => {
  let body = "";
  for await (const text of request.setEncoding("utf8")) body += text;
  const { model, messages, tools } = JSON.parse(body);
  response.writeHead(200, { "Content-Type": "text/event-stream" });
  // Requests without tools are made beside the conversation, for example for its title, and get an empty answer.
  for (let left = messages && !tools ? 0 : Number(model); left > 0; left--) {
    response.write(delta);
    await nextTurn();
  }
  response.end(end);
});
server.listen(0, "127.0.0.1", () => {
  process.send?.(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
});
