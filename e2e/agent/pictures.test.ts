import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost } from "../support/TestHost.ts";
import { picturesSeenBy, turnOf } from "../tools/support/toolCalls.ts";

let host: TestHost;
let model: ModelServer;

beforeAll(async () => {
  [host, model] = await Promise.all([TestHost.start(), ModelServer.start()]);
});
afterAll(() => Promise.all([host.dispose(), model.stop()]));

async function askMore(chat: ChatClient): Promise<void> {
  model.play(["Yes."]);
  const run = await chat.say("And the price?");
  await run.end();
  expect(run.text).toBe("Yes.");
}

const sizeOf = async (dataUrl: string) => {
  const { width, height } = await sharp(Buffer.from(dataUrl.split(",")[1] ?? "", "base64")).metadata();
  return [width, height];
};

test("a long screenshot reaches the model in parts that it can read, and the conversation goes on", async () => {
  const lines = Array.from(
    { length: 300 },
    (_, line) => `<text y="${line * 40 + 28}">询盘 ${line}: 500 pcs</text>`,
  );
  const page = `<svg width="1280" height="12000"><rect width="100%" height="100%" fill="#fff"/><g font-size="24">${lines.join("")}</g></svg>`;
  await sharp(Buffer.from(page)).png().toFile(join(host.home, "enquiry.png"));
  const chat = new ChatClient(host, model, { visionInput: true });
  await turnOf(chat, model, ["read", { path: "enquiry.png" }]);
  await askMore(chat);
  expect(model.refusals).toEqual([]);
  const sizes = await Promise.all(picturesSeenBy(model).map(sizeOf));
  expect(sizes).toEqual([[1280, 1200], ...Array(9).fill([1280, 1280])]);
});

test("twelve photos do not weigh on every later question", async () => {
  const noise = { type: "gaussian" as const, mean: 128, sigma: 60 };
  await sharp({ create: { width: 4000, height: 3000, channels: 3, background: "white", noise } })
    .blur(2)
    .jpeg({ quality: 95 })
    .toFile(join(host.home, "photo.jpg"));
  const chat = new ChatClient(host, model, { visionInput: true });
  await turnOf(chat, model, ...Array(12).fill(["read", { path: "photo.jpg" }]));
  await askMore(chat);
  expect(picturesSeenBy(model)).toHaveLength(12);
  expect(await sizeOf(picturesSeenBy(model)[0] ?? "")).toEqual([2000, 1500]);
  expect(JSON.stringify(model.requests.at(-1)?.body).length).toBeLessThan(10_000_000);
});
