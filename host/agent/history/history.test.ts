import { expect, test } from "vitest";
import type { Model } from "../../../runtime/models/types.ts";
import type { ContentBlock } from "../../../shared/conversation.ts";
import type { BackendChatMessage } from "../contract/BackendChatRequest.ts";
import { backendHistoryToRuntimeMessages } from "./runtimeMessages.ts";
import { backendUserImagePrompt } from "./userImages.ts";

const model = { api: "openai-completions", provider: "p", id: "m", input: ["text", "image"] } as Model;
const blindModel: Model = { ...model, input: ["text"] };

function user(content: string | ContentBlock[]): BackendChatMessage {
  return { id: "u", role: "user", content };
}

function image(data: string, filePath?: string): ContentBlock {
  const source = { type: "base64" as const, media_type: "image/png", data };
  return { type: "image", source, ...(filePath && { filePath }) };
}

async function contents(history: BackendChatMessage[], seenBy = model) {
  const messages = await backendHistoryToRuntimeMessages(history, "next", seenBy);
  return messages.map(({ role, content }) => [role, content]);
}

test("the history ends with a message of the user", async () => {
  const answer: BackendChatMessage = { id: "a", role: "assistant", content: "hello" };
  expect(await contents([user("hi"), answer])).toEqual([
    ["user", "hi"],
    ["assistant", [{ type: "text", text: "hello" }]],
    ["user", "next"],
  ]);
  expect(await contents([answer, user("hi")])).toHaveLength(2);
  expect(await contents([])).toEqual([["user", "next"]]);
});

const pathNote = "[图片附件路径：`/a.png`]\n如需将这张图片作为邮件附件或交给工具处理，请使用以上完整路径。";
const unreadable = "[图片附件未能读取为模型输入，请使用附件路径检查文件是否仍存在。]";
const omitted =
  "当前模型不支持直接识图；如有可用的视觉或 OCR Skill，可使用该路径读取。否则请告知用户需要切换到支持图片理解的模型。]";
const imagePart = { type: "image", data: "AAAA", mimeType: "image/png" };

test.each([
  ["with its path", image("AAAA", "/a.png"), model, [imagePart], pathNote],
  ["without a path", image("AAAA"), model, [imagePart], ""],
  ["that is gone", image("", "/a.png"), model, [], `${unreadable}\n\n${pathNote}`],
  [
    "for a blind model",
    image("AAAA", "/a.png"),
    blindModel,
    [],
    `[图片未发送给当前文本模型。\n${pathNote}\n${omitted}`,
  ],
  [
    "for a blind model, without a path",
    image("AAAA"),
    blindModel,
    [],
    `[图片未发送给当前文本模型。\n${omitted}`,
  ],
])("an image %s", async (_what, block, seenBy, images, context) => {
  expect(await backendUserImagePrompt([block], seenBy.input.includes("image"))).toEqual({ images, context });
  const parts = [
    { type: "text", text: "look" },
    ...images,
    ...(context ? [{ type: "text", text: context }] : []),
  ];
  expect(await contents([user([{ type: "text", text: "look" }, block])], seenBy)).toEqual([["user", parts]]);
});

test("a document alone leaves an empty message", async () => {
  const source = { type: "base64" as const, media_type: "application/pdf", data: "AAAA" };
  expect(await contents([user([{ type: "document", source }])])).toEqual([["user", ""]]);
});

test("reasoning goes back only to the interface that made it", async () => {
  const items = [
    { id: "r1", summary: [] },
    { id: "r2", summary: [], content: [{ text: "x" }, {}, { text: "y" }] },
  ];
  const history: BackendChatMessage[] = [
    { id: "a", role: "assistant", content: "hello", thinking: "T", responsesReasoningItems: items },
    user("hi"),
  ];
  const text = { type: "text", text: "hello" };
  const [answer] = await contents(history, { ...model, api: "openai-responses" });
  expect(answer?.[1]).toEqual([
    { type: "thinking", thinking: "T", thinkingSignature: JSON.stringify(items[0]) },
    { type: "thinking", thinking: "x\n\ny", thinkingSignature: JSON.stringify(items[1]) },
    text,
  ]);
  expect((await contents(history))[0]?.[1]).toEqual([text]);
});
