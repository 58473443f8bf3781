import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { DevToolsConnection } from "./DevToolsConnection.ts";

test("a message that is too large is dropped, and the connection goes on", async () => {
  const output = new PassThrough();
  const connection = new DevToolsConnection(new PassThrough(), output, 100);
  const events: unknown[] = [];
  connection.on("Said", (event) => events.push(event));
  const answers = Promise.allSettled([connection.send("Large"), connection.send("Small")]);
  const long = "x".repeat(200);
  const messages = [
    { method: "Said", params: { long } },
    { id: 1, result: { long } },
    { id: 2, result: "报价" },
  ];
  for (const byte of Buffer.from(messages.map((message) => `${JSON.stringify(message)}\0`).join(""))) {
    output.write(Buffer.of(byte));
  }
  expect(await answers).toMatchObject([
    { reason: { message: "Large: the answer is too large" } },
    { value: "报价" },
  ]);
  expect(events).toEqual([]);
});
