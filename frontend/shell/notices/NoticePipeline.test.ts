import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { TestHost } from "../../../e2e/support/TestHost.ts";
import { invokeCommand } from "../../../shared/api/commands.ts";
import { setLanguage } from "../i18n/language.ts";
import type { Notice, NoticeTier } from "./Notice.ts";
import { NoticePipeline, type PublishNoticeInput } from "./NoticePipeline.ts";
import { defaultContext, type NoticeFeedbackRule, type NoticeGateContext } from "./noticeRules.ts";
import { getBody } from "./noticeTexts.ts";

afterEach(() => {
  vi.useRealTimers();
  setLanguage("system");
});

const input = (dedupKey: string, more: Partial<PublishNoticeInput> = {}): PublishNoticeInput => ({
  type: "skill_draft_ready",
  source: "agent",
  payload: {},
  dedupKey,
  ...more,
});
const noticeOf = (more: Partial<Notice>): Notice => ({
  ...input("k"),
  id: "n",
  tier: "L2",
  createdAt: 1,
  ...more,
});
const rule = (more: Partial<NoticeFeedbackRule>): NoticeFeedbackRule => ({
  label: "r",
  action: "degrade",
  matches: () => true,
  ...more,
});
const away = { mainWindowFocused: false };
const presenting = { fullscreenApp: "Slides" };

test.each<[NoticeTier, string, Partial<NoticeGateContext>, string]>([
  ["L2", "", {}, "allow L2: main_window_toast menubar"],
  ["L2", "c1", { currentConversationId: "c1" }, "allow L2: chat_card system_notification menubar"],
  ["L1", "c1", { currentConversationId: "c2" }, "allow L1: sidebar_badge"],
  ["L1", "", { ...away, ...presenting }, "allow L1: system_notification menubar"],
  ["L2", "", away, "allow L2: menubar"],
  ["L2", "", { ...away, petState: "v2_with_bubble" }, "allow L2: pet_bubble menubar"],
  ["L3", "c1", {}, "allow L3: menubar"],
  ["L3", "", presenting, "drop fullscreen:Slides L3: "],
  ["L2", "c1", presenting, "queue_inbox fullscreen:Slides L2: menubar sidebar_badge"],
  ["L2", "", { userFeedbackHistory: [rule({}), rule({ action: "drop" })] }, "drop rule:r L2: "],
  [
    "L2",
    "",
    { userFeedbackHistory: [rule({ action: "drop", matches: () => false }), rule({ degradeTo: "L3" })] },
    "degrade_tier rule:r L3: menubar",
  ],
])("an %s notice about '%s' in %j is recorded as: %s", (tier, conversationId, situation, expected) => {
  const command = vi.fn().mockResolvedValue(null);
  const pipeline = new NoticePipeline(command);
  pipeline.setContextProvider((now) => ({ ...defaultContext(now), ...situation }));
  pipeline.processNotice(noticeOf({ tier, payload: { conversationId } }));
  const { entry } = command.mock.lastCall?.[1] ?? {};
  const decided = [entry.decision, entry.reason, entry.tier].filter(Boolean).join(" ");
  expect(`${decided}: ${entry.delivered_to.join(" ")}`).toBe(expected);
});

test("an announcement is made once in two hours, whatever fails around it", () => {
  vi.useFakeTimers();
  const pipeline = new NoticePipeline(() => new Promise(() => {}));
  const shown = vi.fn();
  pipeline.registerChannel("main_window_toast", () => {
    throw new Error("broken");
  });
  pipeline.registerChannel("menubar", shown);
  expect(() => pipeline.publish(input("a", { ttl: -1 }))).toThrow("Invalid notice");
  expect(pipeline.publish(input("a"))).toMatch(/^ntc_/);
  vi.advanceTimersByTime(2 * 3_600_000 - 1);
  expect(pipeline.publish(input("a"))).toBeUndefined();
  vi.advanceTimersByTime(1);
  pipeline.publish(input("a"));
  expect(shown).toHaveBeenCalledTimes(2);
});

test("a drain shows twenty at most, and counts neither the expired nor the unreadable", async () => {
  const entry = (id: number) => ({ notice_json: JSON.stringify(noticeOf({ id: `n${id}` })), expires_at: 10 });
  const good = Array.from({ length: 25 }, (_, id) => entry(id));
  const pending = [{ ...entry(98), expires_at: 4 }, { ...entry(99), notice_json: "{" }, ...good];
  const pipeline = new NoticePipeline(async () => pending);
  const shown: string[] = [];
  pipeline.registerChannel("menubar", ({ id }) => shown.push(id));
  expect(await pipeline.drainInbox(defaultContext(5))).toBe(20);
  expect([shown[0], shown.at(-1)]).toEqual(["n0", "n19"]);
});

test("the fourth notice of an hour waits in the host's inbox, outlives a restart and is delivered once", async () => {
  let host = await TestHost.start();
  onTestFinished(() => host.dispose());
  const sent: Promise<unknown>[] = [];
  const toasts: string[] = [];
  const loadPage = () => {
    const pipeline = new NoticePipeline((cmd, args) => {
      const answer = host.call(invokeCommand, { cmd, args }).then((each) => each.success && each.data);
      sent.push(answer);
      return answer;
    });
    pipeline.registerChannel("main_window_toast", ({ dedupKey }) => toasts.push(dedupKey));
    return pipeline;
  };
  const first = loadPage();
  for (const key of ["1", "urgent", "2", "3", "4"])
    first.publish(input(key, key === "urgent" ? { tier: "L1" } : {}));
  expect(toasts.splice(0)).toEqual(["1", "urgent", "2", "3"]);
  await Promise.all(sent);
  await host.quit();

  host = await TestHost.start({ home: host.home });
  const second = loadPage();
  await Promise.all([1, 2].map(() => second.drainInbox(defaultContext(Date.now()))));
  await Promise.all(sent);
  await loadPage().drainInbox(defaultContext(Date.now()));
  expect(toasts).toEqual(["4"]);
});

test.each<[Notice["type"], Notice["payload"], string]>([
  ["update_available", { version: "2.0.0" }, "v2.0.0 正在后台更新"],
  ["update_available", { version: 2, name: "Beta" }, "「Beta」"],
  ["task_complete", { conversationTitle: "报价", title: "x" }, "任务：报价"],
  ["task_complete", { name: "x" }, ""],
  ["im_inbound", { title: "", conversationTitle: "Anna" }, "「Anna」"],
])("the body of %s with %j is '%s'", (type, payload, body) => {
  setLanguage("zh-CN");
  expect(getBody(noticeOf({ type, payload }))).toBe(body);
});
