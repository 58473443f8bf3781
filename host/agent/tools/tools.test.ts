import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeEach, expect, test } from "vitest";
import type { FileEffect } from "../../../shared/run.ts";
import { rightsOf } from "../../../shared/runRights.ts";
import { ConversationFolders } from "../../conversations/ConversationFolders.ts";
import { ConversationTodoRepository } from "../../conversations/todos/ConversationTodoRepository.ts";
import { ConversationTodoService } from "../../conversations/todos/ConversationTodoService.ts";
import { TodoRefreshReminderPolicy } from "../../conversations/todos/TodoRefreshReminderPolicy.ts";
import { createProductEditionPolicy } from "../../edition/editionPolicies.ts";
import type { BackendChatEvent } from "../contract/BackendChatEvent.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";
import type { Mailboxes } from "../permissions/NewPeople.ts";
import { createAllBackendToolSpecs } from "./BackendToolRegistry.ts";
import type { BackendToolContext, BackendToolSpec, ContentItem } from "./BackendToolSpec.ts";
import { createBackendTools } from "./runtimeTools.ts";
import { ToolResultArtifactRepository } from "./ToolResultArtifactRepository.ts";
import { VisionInputCompatibility } from "./VisionInputCompatibility.ts";

/**
 * A directory of its own, so that the expected file paths are known and no real conversation is
 * touched.
 */
const dataDirectory = mkdtempSync(join(tmpdir(), "tools-"));
// The retries help where a file is still held for a moment, as happens on Windows.
afterAll(() => rmSync(dataDirectory, { recursive: true, maxRetries: 5 }));

const todos = new ConversationTodoService(
  new ConversationTodoRepository(join(dataDirectory, "todos.json"), join(dataDirectory, "plans.json")),
);
const services = {
  artifacts: new ToolResultArtifactRepository(new ConversationFolders(dataDirectory)),
  todos,
  todoReminders: new TodoRefreshReminderPolicy(),
};

/**
 * Shared by `context.emit`, which fills it, and `call`, which empties it.
 */
let events: BackendChatEvent[];
beforeEach(() => {
  events = [];
});

const context: BackendToolContext = {
  request: { conversationId: "c1", messageId: "m1", loopId: "l1" } as BackendChatRequest,
  emit: (event) => void events.push(event),
  workspacePath: "/work",
  rights: rightsOf(),
  mailboxes: {} as Mailboxes,
  allowedPeople: new Set(),
  readMessages: async () => [],
  textOf: async () => undefined,
};

/** What the model and the chat get from a tool that answers `result`, or throws it when it is an error. */
async function call(
  result: unknown,
  { id = "call:1/x", ...spec }: Partial<BackendToolSpec> & { id?: string } = {},
) {
  // Collects what the tool's `execute` receives, to show that it ran exactly once and with the
  // input unchanged.
  const inputs: unknown[] = [];
  const [tool] = createBackendTools(
    context,
    [
      {
        name: "probe",
        description: "A tool",
        parameters: {},
        reach: () => ({}),
        async execute(input) {
          inputs.push(input);
          if (result instanceof Error) throw result;
          return result;
        },
        ...spec,
      },
    ],
    services,
  );
  // A rejection becomes a `failure` value, so that tests can compare a failed call like a
  // successful one.
  const outcome: { content?: ContentItem[]; failure?: string } | undefined = await tool
    ?.execute(id, {}, new AbortController().signal, () => {})
    .then(
      ({ content }) => ({ content }),
      (error: Error) => ({ failure: error.message }),
    );
  expect(inputs).toEqual([{}]);
  // `splice(0)` also empties the list, so a second call in the same test finds only its own
  // events.
  const [start, end, ...rest] = events.splice(0);
  expect(rest).toEqual([]);
  expect(start).toMatchObject({
    type: "tool_start",
    conversationId: "c1",
    messageId: "m1",
    callId: id,
    input: {},
  });
  // Besides checking the event, this narrows its type for the fields read below.
  if (end?.type !== "tool_end") throw new Error("The call has no end");
  return { ...outcome, shown: end.result, isError: end.isError, fileEffects: end.fileEffects };
}

/**
 * The data is valid base64 but no real picture. That is enough here, because the calls pass images
 * on without decoding them.
 */
const image = { type: "image", data: "AAAA", mimeType: "image/png" };

// Each row holds a name, the tool's result, the content for the model and the text for the chat.
// The chat gets a line with the number of images in place of their data, and a placeholder where
// the only text is empty.
test.each([
  ["a text", "done", [{ type: "text", text: "done" }], "done"],
  ["an object", { a: 1 }, [{ type: "text", text: '{\n  "a": 1\n}' }], '{\n  "a": 1\n}'],
  ["an empty list", [], [{ type: "text", text: "[]" }], "[]"],
  ["images", [image, image], [image, image], "[已向模型传递 2 张图片]"],
  ["one image", image, [image], "[已向模型传递 1 张图片]"],
  [
    "an empty text item",
    [{ type: "text", text: "" }],
    [{ type: "text", text: "" }],
    "[工具返回了富媒体内容]",
  ],
])("%s", async (_what, result, content, shown) => {
  expect(await call(result)).toMatchObject({ content, shown, isError: false });
});

test("a long result is cut in its middle, and kept whole in a file that both are told of", async () => {
  // Exactly 8000 characters are still shown whole.
  expect((await call("x".repeat(8_000))).shown).toBe("x".repeat(8_000));
  // Two different letters make it visible how much of the start and of the end is kept.
  const text = `${"a".repeat(30_000)}${"b".repeat(30_000)}`;
  const { content, shown } = await call(text);
  // The file is named after the call's id, "call:1/x", with ":" and "/" replaced by "_".
  const file = join(dataDirectory, "conversations/c1/results/call_1_x.txt");
  const marker = `\n\n[完整工具输出已保存到 ${file}，60000 bytes]`;
  const cut = "\n…[中间内容已截断]…\n";
  // The chat's text is limited to 8000 characters: 4793 from the start, 13 for the cut mark and
  // 3194 from the end. For the model the limit is 50000, as 29993 + 13 + 19994. The marker with
  // the file's path comes on top of both.
  expect(shown).toBe("a".repeat(4_793) + cut + "b".repeat(3_194) + marker);
  expect(content).toEqual([{ type: "text", text: "a".repeat(29_993) + cut + "b".repeat(19_994) + marker }]);
  expect(readFileSync(file, "utf8")).toBe(text);
});

test("an image is not written out as text, however large it is", async () => {
  // More than the 8000 characters that the chat shows of a text, so data treated as text would be
  // cut there.
  const large = { ...image, data: "A".repeat(20_000) };
  expect((await call(large, { id: "large" })).content).toEqual([large]);
  expect(existsSync(join(dataDirectory, "conversations/c1/results/large.txt"))).toBe(false);
});

// A failure can be a returned text that begins with "Error:" or a thrown error. The message of a
// thrown error gets "Error: " in front, but not when it begins with the warning sign.
test.each([
  ["Error: 缺少 task_id", "Error: 缺少 task_id"],
  [new Error("no network"), "Error: no network"],
  [new Error("\u26a0\ufe0f 余额不足"), "\u26a0\ufe0f 余额不足"],
])("%s is a failure for the chat and for the model", async (result, message) => {
  expect(await call(result)).toMatchObject({ failure: message, shown: message, isError: true });
});

test("a call says which files it has written", async () => {
  const effect = (path: string): FileEffect => ({
    path,
    operation: "write",
    role: "deliverable",
    source: "declared",
  });
  const written = await call("ok", {
    fileEffects: () => [effect("a\\B.pdf"), effect("A/b.pdf"), effect("x.py")],
  });
  // The first two paths differ only in slashes and case, so they count as one file, and the
  // spelling of the first stays. The script becomes "intermediate" although the tool declared it a
  // deliverable.
  expect(written.fileEffects).toEqual([effect("a/B.pdf"), { ...effect("x.py"), role: "intermediate" }]);
  const failing = () => {
    throw new Error("no path");
  };
  // The tool has done its work by then, so a failure to name its files does not fail the call.
  expect(await call("ok", { fileEffects: failing })).toMatchObject({ shown: "ok", isError: false });
});

test("every third call that leaves an open todo list as it is reminds the model of it", async () => {
  // The list belongs to "c1", the conversation in `context`, so the calls below find it open.
  await todos.replace({ conversationId: "c1", todos: [{ content: "Write", status: "in_progress" }] });
  const outputs = [await call("ok"), await call("ok"), await call("ok")];
  expect(outputs.map(({ shown }) => shown)).toEqual(["ok", "ok", "ok"]);
  // The reminder is looked for in the content only, since the chat's text stays "ok" all three
  // times.
  const reminded = outputs.map(({ content }) => JSON.stringify(content).includes("<reminder>"));
  expect(reminded).toEqual([false, false, true]);
});

test("tools are checked, and an edition leaves out whole groups", async () => {
  // Only the name and the description matter to these checks, hence the cast.
  const spec = (name: string, description = "A tool") => ({ name, description }) as BackendToolSpec;
  const names = (edition: "domestic_trade" | "foreign_trade", ...specs: BackendToolSpec[]) =>
    createAllBackendToolSpecs(
      context,
      [
        { group: "jov-mail", provider: () => [spec("jov_mail_send")] },
        { group: "mail", provider: () => specs },
      ],
      createProductEditionPolicy(edition),
    ).then((all) => all.map(({ name }) => name));
  expect(await names("foreign_trade", spec("email_send"))).toEqual(["jov_mail_send", "email_send"]);
  // The "jov-mail" group is missing in this edition, while the "mail" group stays.
  expect(await names("domestic_trade", spec("email_send"))).toEqual(["email_send"]);
  // A capital letter in a name, a name used twice and a blank description each reject the whole
  // list.
  await expect(names("domestic_trade", spec("Send"))).rejects.toThrow("无效的后端工具名称：Send");
  await expect(names("domestic_trade", spec("send"), spec("send"))).rejects.toThrow("后端工具名称重复：send");
  await expect(names("domestic_trade", spec("send", " "))).rejects.toThrow("后端工具缺少描述：send");
});

test("one model gets its images as PNG, from its own servers only", async () => {
  const jpeg = await sharp({ create: { width: 2, height: 2, channels: 3, background: "red" } })
    .jpeg()
    .toBuffer();
  const data = jpeg.toString("base64");
  // The prefix says "image/jpg" and `mimeType` says "image/png". The prefix wins, and its type is
  // normalized to "image/jpeg", as `unchanged` shows.
  const normalize = (baseUrl: string, model: string, bytes = data) =>
    new VisionInputCompatibility({ baseUrl }, model).normalize({
      type: "image",
      data: `data:image/jpg;base64,${bytes}`,
      mimeType: "image/png",
    });
  const official = "https://open.bigmodel.cn/api/paas/v4";
  // Spaces around the model's name and its capitals make no difference.
  const png = await normalize(official, " GLM-5.3-Flash ");
  expect(png.mimeType).toBe("image/png");
  // Reads the format from the bytes, because the media type alone would not prove a conversion.
  expect((await sharp(Buffer.from(png.data, "base64")).metadata()).format).toBe("png");
  const unchanged = { type: "image", data, mimeType: "image/jpeg" };
  expect(await normalize("https://proxy.example/v4", "glm-5.3-flash")).toEqual(unchanged);
  // `URL.parse` gives null for this text instead of throwing, so no host matches.
  expect(await normalize("not an address", "glm-5.3-flash")).toEqual(unchanged);
  expect(await normalize(official, "glm-5")).toEqual(unchanged);
  // The model and the host match here, but sharp can't read these bytes, so the image comes back
  // unconverted.
  expect(await normalize(official, "glm-5.3-flash", "AAAA")).toEqual({ ...unchanged, data: "AAAA" });
});
