import { afterEach, beforeEach, expect, test } from "vitest";
import { ChatClient } from "./support/ChatClient.ts";
import { ModelServer } from "./support/modelServer/ModelServer.ts";
import { TestHost } from "./support/TestHost.ts";

let host: TestHost;
let model: ModelServer;
let chat: ChatClient;

beforeEach(async () => {
  [host, model] = await Promise.all([TestHost.start(), ModelServer.start()]);
  chat = new ChatClient(host, model);
});
afterEach(async () => {
  await Promise.all([host.dispose(), model.stop()]);
});

test("text arrives while the model still streams", async () => {
  const rest = Promise.withResolvers<void>();
  model.play(["Hello ", rest.promise, "there"]);
  const run = await chat.say("Hi");
  expect(await run.until("TEXT_MESSAGE_CONTENT")).toMatchObject({ messageId: run.answerId, delta: "Hello " });
  rest.resolve();
  expect((await run.end()).slice(-1)).toMatchObject([{ type: "RUN_FINISHED", outcome: { type: "success" } }]);
  expect(run.text).toBe("Hello there");
});
