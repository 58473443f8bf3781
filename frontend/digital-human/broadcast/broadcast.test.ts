import { beforeEach, expect, test } from "vitest";
import type { ChatAssistantMessage, ChatConversation } from "../../../shared/conversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { setLanguage } from "../../shell/i18n/language.ts";
import { LineQueue, type Speaker } from "./LineQueue.ts";
import { type BroadcastOptions, TaskBroadcast } from "./TaskBroadcast.ts";
import { TestClock } from "./TestClock.ts";

class TestSpeaker implements Speaker {
  readonly said: string[] = [];
  #finish = () => {};
  speak = (text: string) => void this.said.push(text);
  stopSpeaking = () => void this.said.push("(silence)");
  onBroadcastFinish = (listener: () => void) => {
    this.#finish = listener;
    return () => {};
  };
  reportEnd = () => this.#finish();
}

let clock: TestClock;
let speaker: TestSpeaker;
beforeEach(() => {
  setLanguage("zh-CN");
  clock = new TestClock();
  speaker = new TestSpeaker();
});

// The first line has ten characters. Saying it takes at least 1.2 seconds and at most 8.
test.each([
  ["reports the end early", 0.5, 1.2],
  ["reports the end late", 3, 3],
  ["never reports", undefined, 8],
])("when the figure %s, the next line waits as long as it must", async (_, reportedAt, nextAt) => {
  const queue = new LineQueue({ speaker, clock });
  void queue.say("已经找到三家进口商。");
  void queue.say("下一句");
  if (reportedAt) {
    await clock.pass(reportedAt);
    speaker.reportEnd();
  }
  await clock.pass(nextAt - (reportedAt ?? 0) - 0.01);
  expect(speaker.said).toHaveLength(reportedAt === nextAt ? 2 : 1);
  await clock.pass(0.01);
  expect(speaker.said).toEqual(["已经找到三家进口商。", "下一句"]);
});

test("a line is not queued twice in a row, and a held queue says only what is said now", async () => {
  const queue = new LineQueue({ speaker, clock });
  void queue.say("一");
  void queue.say("二");
  expect(await queue.say("二")).toBe(false);
  void queue.say("一");
  expect(queue.count).toBe(3);
  queue.hold();
  expect(await queue.say("三")).toBe(false);
  void queue.sayNow("停了");
  await clock.pass(60);
  queue.release();
  void queue.say("四");
  expect(speaker.said).toEqual(["一", "(silence)", "停了", "四"]);
});

const LOG = "正在查看汉堡和不来梅的贸易登记册，李雷专家会核对每一家公司的网站和联系方式。";

/** A broadcast and a function that changes its conversation. No model is set, so only the fixed lines are heard. */
function present(options: Partial<BroadcastOptions> = {}) {
  let conversation = { id: "shown", status: "idle", messages: [] } as unknown as ChatConversation;
  const broadcast = new TaskBroadcast({ speaker, clock, conversation: () => conversation, ...options });
  const become = (status: ChatConversation["status"], message: Partial<ChatAssistantMessage> = {}) => {
    const answer = { id: "answer", role: "assistant", content: "", ...message } as ChatAssistantMessage;
    conversation = { ...conversation, status, messages: [answer] };
    useChatStore.setState({});
  };
  return { broadcast, become };
}

test("tells of a run that is silent for long, names its experts, and says that it is complete", async () => {
  const { broadcast, become } = present();
  broadcast.begin("帮我找德国的灯具客户");
  become("running");
  await clock.pass(14);
  expect(speaker.said).toEqual(["好的，正在为您处理，我会实时汇报进度。"]);
  await clock.pass(16);
  expect(speaker.said.at(-1)).toBe("正在处理中，请耐心等待。");
  const call = (agent: string) => ({
    id: agent,
    name: "task",
    input: { agent_name: agent },
    isExecuting: true,
  });
  const toolCalls = [call("李雷"), call("韩梅梅")];
  become("running", { toolCalls });
  become("running", {
    toolCalls,
    timeline: [{ id: "1", type: "text", status: "completed", content: LOG }],
  });
  await clock.pass(10);
  expect(speaker.said.at(-1)).toBe("已协调李雷专家协助分析");
  become("completed", { content: "找到三家。" });
  await clock.pass(10);
  expect(speaker.said.at(-1)).toBe("任务已完成，请查看详情。");
  const { length } = speaker.said;
  await clock.pass(120);
  expect(speaker.said).toHaveLength(length);
});

test.each<[string, ChatAssistantMessage["termination"], string[]]>([
  [
    "failed",
    { reason: "error", source: "runtime", explanation: "余额不足", at: 0 },
    [expect.stringContaining("抱歉")],
  ],
  ["stopped", { reason: "user_stop", source: "user", at: 0 }, []],
])("a %s run gets no closing lines", async (_, termination, said) => {
  const offered: unknown[] = [];
  const { become } = present({ onNextSteps: (steps) => offered.push(steps) });
  become("running");
  become("completed", { termination, content: "下一步：\n1. 写信" });
  await clock.pass(60);
  expect({ said: speaker.said, offered }).toEqual({ said, offered: [] });
});

test("after an interruption nothing late is said, and the next task is told again", async () => {
  const late = Promise.withResolvers<string>();
  const { broadcast, become } = present({ writeProgress: () => late.promise });
  broadcast.begin("第一个任务");
  become("running", { timeline: [{ id: "1", type: "text", status: "streaming", content: LOG }] });
  await clock.pass(10);
  broadcast.interrupt();
  become("completed", { termination: { reason: "user_stop", source: "user", at: 0 } });
  await clock.pass(60);
  expect(speaker.said.slice(-2)).toEqual(["(silence)", "已中断当前任务，请给出新的指示。"]);
  broadcast.begin("第二个任务");
  become("running");
  late.resolve("这一句太晚了");
  await clock.pass(14);
  expect(speaker.said.slice(-2)).toEqual([
    "已中断当前任务，请给出新的指示。",
    "好的，我来处理，请稍等一下。",
  ]);
});

test("what was in the conversation before the screen is left alone", async () => {
  const { become } = present();
  become("completed", { content: "昨天的回答" });
  await clock.pass(60);
  expect(speaker.said).toEqual([]);
});

test("an answer that is there at once does not wait for the end of the confirmation", async () => {
  const { broadcast, become } = present({ spokenParts: (answer) => [answer] });
  broadcast.begin("汉堡的运费是多少");
  become("running");
  await clock.pass(0.5);
  become("idle", { content: "九百欧元。" });
  await clock.pass(0);
  expect(speaker.said.slice(1)).toEqual(["(silence)", "九百欧元。"]);
});

test("a quiet run promises news once, and then tells that it goes on", async () => {
  const { broadcast, become } = present({ texts: () => ({ waitingHint: "有进展告诉您" }) });
  broadcast.begin("帮我找德国的灯具客户");
  become("running");
  await clock.pass(60);
  const [, ...quiet] = speaker.said;
  expect(quiet.length).toBeGreaterThan(1);
  expect(quiet).toEqual(["有进展告诉您", ...quiet.slice(1).map(() => "正在处理中，请耐心等待。")]);
});

test("a slow answer gets one waiting line, and is then spoken word for word", async () => {
  const { broadcast, become } = present({
    spokenParts: (answer) => answer.split("\n"),
    texts: () => ({ waitingHint: "请稍等", fallbackConfirms: ["好的"] }),
  });
  broadcast.begin("灯具保修几年");
  become("running");
  await clock.pass(60);
  become("idle", { content: "五年。\n从交货那天算起。" });
  await clock.pass(60);
  expect(speaker.said).toEqual(["好的", "请稍等", "五年。", "从交货那天算起。"]);
});
