import { expect, test } from "vitest";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { parseCompactAssistantResponse, selectCompactSpeechText } from "./compactReply.ts";
import { compactTranscript, stripInjectedSections } from "./compactTranscript.ts";
import { DIGITAL_HUMAN_AGENTS_MD, digitalHumanPromptPolicy } from "./digitalHumanPrompt.ts";
import { claimTextDispatch, releaseTextDispatch } from "./textDispatch.ts";

const LONG = "长".repeat(181);
const NOTICE = expect.stringMatching(/^(详细结果已经生成|The detailed result is ready)/);

test.each<[string, string, unknown, string, string | undefined, boolean?]>([
  ["a segment", "[口播]找到三家。[/口播]\n1. A\n2. B", "找到三家。", "1. A\n2. B", undefined],
  ["a segment closed by the other word", "[口播]好的[/播报] 表格", "好的", "表格", undefined],
  ["segments of both forms", "【播报】二【/播报】甲[口播]一[/口播]乙", "一\n二", "甲乙", undefined],
  ["a segment that is being written", "前言【口播】正在说", "正在说", "前言", undefined, true],
  ["a report alone", "```html\n<p>1</p>\n```", NOTICE, "", "<p>1</p>"],
  ["a report that is being written", "```HTML\n<p>1", "", "", "<p>1", true],
  ["two reports", "```html\nA\n```\n看\n```htm\nB\n```", "```html\nA\n```\n看", "```html\nA\n```\n看", "B"],
  [
    "a report without a fence, with its style",
    "前<div><div/><div>x</div></div>\n<style>p{}</style>后",
    "前\n后",
    "前\n后",
    "<div><div/><div>x</div></div>\n<style>p{}</style>",
  ],
  ["a page", "<!DOCTYPE html><html><p>1</p></html>", NOTICE, "", "<!DOCTYPE html><html><p>1</p></html>"],
  ["an open element", "看<section><p>1</p>", "看", "看", "<section><p>1</p>", true],
  ["no report, only a sign", "价格 <preis> 5 < 6", "价格 <preis> 5 < 6", "价格 <preis> 5 < 6", undefined],
  ["a text of 180 characters", "🙂".repeat(180), "🙂".repeat(180), "🙂".repeat(180), undefined],
  ["a longer text", `${LONG}。后面。`, `${LONG}。`, `${LONG}。后面。`, undefined],
  ["a longer text above a report", `${LONG}\n\`\`\`html\nA\n\`\`\``, NOTICE, LONG, "A"],
])("an answer with %s", (_, text, spoken, visible, report, streaming = false) => {
  const parts = parseCompactAssistantResponse(text);
  expect(selectCompactSpeechText(parts, { streaming })).toEqual(spoken);
  expect(parts.visibleText).toBe(visible);
  expect(parts.htmlBlock).toEqual(report && { code: report, streaming });
});

test("a report without a fence is drawn, not shown as code", () => {
  const { markdown } = parseCompactAssistantResponse("前<div>x</div>后");
  expect(markdown).toBe("前\n```html\n<div>x</div>\n```\n后");
});

test("the transcript leaves out notices and the echo of a question", () => {
  const message = (id: string, role: ChatMessage["role"], content: string, more = {}) =>
    ({ id, role, content, timestamp: 0, loopId: "run", ...more }) as ChatMessage;
  const shown = compactTranscript([
    message("notice", "assistant", "x", { isSystem: true }),
    message("q", "user", "找客户"),
    message("a", "assistant", "好"),
    message("steer-1", "user", "找客户\n\n## 本轮时间\n今天"),
    message("steer-2", "user", "只要德国的"),
    message("second", "user", "找客户"),
  ]);
  expect(shown.map(({ id }) => id)).toEqual(["q", "a", "steer-2", "second"]);
});

test("the user's own words come without what the system has added", () => {
  const text = "找客户 <current-todos>1</current-todos>继续 ## 本轮已激活技能\n- a\n## 本轮时间\n今天";
  expect(stripInjectedSections(text)).toBe("找客户 继续");
});

test.each([
  ["nothing", true, "  \n"],
  ["the current rules", false, `\n${DIGITAL_HUMAN_AGENTS_MD}\n\n`],
  ["earlier rules of ours", true, DIGITAL_HUMAN_AGENTS_MD.replace("prompt:2", "prompt:1")],
  [
    "a copy from before the marker",
    true,
    "# 数字人 · 语音助手输出规则\n客户端会朗读 `[口播]…[/口播]` 内容。",
  ],
  ["the user's own rules", false, "# 数字人 · 语音助手输出规则\n我自己的规则"],
])("in the place of %s the rules are written: %s", (_, written, existing) => {
  expect(digitalHumanPromptPolicy.shouldInstall(existing)).toBe(written);
});

test("the same question is sent once in three seconds, unless it came back", () => {
  const claim = (text: string, time: number, key = "c") => claimTextDispatch(key, text, time);
  expect([claim("找客户", 0), claim(" 找客户 ", 2000), claim("找客户", 3000), claim(" ", 9000)]).toEqual([
    true,
    false,
    true,
    false,
  ]);
  expect(claim("找客户", 3001, "home")).toBe(true);
  releaseTextDispatch("c");
  expect(claim("找客户", 3001)).toBe(true);
});
