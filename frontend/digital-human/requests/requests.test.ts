import { afterEach, beforeEach, expect, test } from "vitest";
import type { MarlunInstance } from "../avatar/MarlunInstance.ts";
import { TestClock } from "../broadcast/TestClock.ts";
import { getProduct } from "../products/products.ts";
import { type PresenterOptions, TaskPresenter } from "./TaskPresenter.ts";

let clock: TestClock;
let presenter: TaskPresenter;
let options: PresenterOptions;
/** What was run as a task. */
let tasks: string[];
/** What might have been a choice. */
let asked: string[];
/** Somebody begins to speak, or ends. */
let report: (input: { status: number; message: string }) => void;

beforeEach(() => {
  clock = new TestClock();
  tasks = [];
  asked = [];
  const product = getProduct("warroom");
  if (!product) throw new Error("The product is gone");
  const avatar = {
    onUserMessage: () => () => {},
    onVoiceInput: (listener: typeof report) => {
      report = listener;
      return () => {};
    },
    onBroadcastFinish: () => () => {},
    speak: () => {},
    stopSpeaking: () => {},
  } as unknown as MarlunInstance;
  options = {
    avatar,
    clock,
    product,
    conversationId: undefined,
    config: { ...product.defaultConfig, wakeWord: "小维" },
    runTurn: (_, text) => {
      tasks.push(text);
      return new Promise(() => {});
    },
    findTask: async (request) => {
      asked.push(request);
      return request.includes("写信") ? "给三家写信" : undefined;
    },
  };
  presenter = new TaskPresenter(options);
});
afterEach(() => presenter.dispose());

test("a request spoken with pauses is shown as it comes, and understood as a whole", async () => {
  presenter.hear("我想先给他们");
  await clock.pass(1);
  report({ status: 0, message: "" });
  await clock.pass(8);
  expect(asked).toEqual([]);
  report({ status: -1, message: "写信吧" });
  presenter.hear("写信吧");
  expect(presenter.store.getState()).toMatchObject({ phase: "listening", heard: "我想先给他们 写信吧" });
  expect(asked).toEqual([]);
  await clock.pass(2);
  expect(asked).toEqual(["我想先给他们 写信吧"]);
  expect(tasks).toEqual(["给三家写信"]);
});

test("a longer sentence stops a task, and without one it is a request", async () => {
  presenter.hear("等一下帮我写一封开发信");
  await clock.pass(2);
  expect(tasks).toEqual(["等一下帮我写一封开发信"]);
  presenter.hear("帮我再写一封");
  expect(presenter.store.getState().phase).toBe("processing");
  presenter.hear("小维，停止执行");
  expect(presenter.store.getState().phase).toBe("idle");
});

test("nobody hears what the visitor before him wanted", async () => {
  presenter.dispose();
  const conversations: string[] = [];
  presenter = new TaskPresenter({
    ...options,
    isForVisitors: true,
    runTurn: async (id) => {
      conversations.push(id);
      return [];
    },
  });
  const ask = async (text: string) => {
    presenter.hear(text);
    await clock.pass(3);
  };
  await ask("L-100 的价格是多少");
  await clock.pass(50);
  await ask("保修几年");
  await clock.pass(70);
  expect(presenter.conversation.current).toBeUndefined();
  expect(presenter.store.getState()).toMatchObject({ phase: "idle", task: undefined });
  await ask("你们在哪里");
  const [first, second, third] = conversations;
  expect([first === second, first === third]).toEqual([true, false]);
});
