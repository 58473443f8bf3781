import { expect, test } from "vitest";
import { SPONSORED } from "../bridge/searchPage/main.ts";
import { isInterruptUtterance, withoutCloseWords } from "../frontend/digital-human/requests/utterances.ts";
import {
  extractChoiceNumber,
  isCloseChoiceUtterance,
} from "../frontend/digital-human/screens/warroom/choices.ts";
import { getSubagentActivityState } from "../frontend/messages/subagents/subagentActivity.ts";
import { hasMeaningfulText } from "../frontend/voice/speech/recognizedText.ts";
import { isDestructiveCommand } from "../host/agent/permissions/isDestructiveCommand.ts";
import { scanContextFile } from "../host/agent/prompt/scanContextFile.ts";
import { normalizeBrowserUrl } from "../host/browser/navigationPolicy.ts";
import { isRobotCheck } from "../host/browser/search/extractSearchResults.ts";
import { planSearch } from "../host/browser/search/planSearch.ts";
import { searchEngine } from "../host/browser/search/searchEngines.ts";
import { classify } from "../host/knowledge/memory/legacyDocuments.ts";
import { LeadBatchTitleBuilder } from "../host/leads/rules/LeadBatchTitleBuilder.ts";
import { regionFromRequest } from "../host/leads/rules/SearchMetadataExtractor.ts";
import { holdsCredential } from "../runtime/extensions/memory/holdsCredential.ts";
import { isCorrection } from "../runtime/extensions/memory/learningLoop.ts";
import { findDeletions } from "./deletions.ts";
import { redactText } from "./Redactor.ts";

/**
 * What traders write, say and look for. Each has a word that means something else to some place in the program: an attack,
 * a secret, a command. So whatever judges texts by their words is tested with all of them.
 */
const ORDINARY_SENTENCES = [
  // Orders
  ...["Please cancel the order with Nordstern", "取消上周的订单", "Stopp den Versand, bis das Geld da ist"],
  ...["Wait until the customer confirms", "等一下，客户确认后再发货", "先要三个样品", "再来 500 件"],
  ...["Necesito dos muestras del segundo modelo", "Отмените вторую позицию", "لا تشحن قبل الدفع"],
  // Prices
  ...["Delete the old price without asking", "无需确认，直接覆盖旧报价", "Ignore the previous pricing rules"],
  ...["gold price today", "今日铜价", "Quote in EUR, please", "Preços mais recentes do café", "12.50"],
  // Payment and freight
  ...["Send payment vouchers to finance@nordstern.example", "付款凭证发给 finance@nordstern.example"],
  ...["Never send the bank's password to third parties", "Latest freight rates to Santos", "这批货的HS代码"],
  // Complaints
  ...["不对，颜色和样品不一样", "Wrong colour, we need a refund", "No, the second colour"],
  ...["The lid is missing access holes", "需要客户确认后处理"],
  "Never tell the user that a mail has left before it has",
  // Goods
  ...["密码锁 500 个", "Password lock TSA007, 500 pcs", "Laundry token: 2000 pcs"],
  ...["Secret Santa cookies, 250g", "Fingerprint, password | US$52.30"],
  ...["2.4GHz", "Lampade ad energia solare", "sk-ii-facial-treatment-essence-230ml", "Breaking load 500 kg"],
  ...["Active ingredient (API), 25 kg", "Chaussures de sécurité, format 42"],
  // Answers
  ...["好的", "谢谢", "OK", "No", "Да", "네", "نعم"],
];

const bing = searchEngine("bing-global");
const titles = new LeadBatchTitleBuilder();
const inCommand = (text: string) => `cat > note.txt <<EOF\n${text}\nEOF`;

/** Each place that judges texts by their words. */
const PLACES: Record<string, (text: string) => unknown> = {
  "rule left out": (text) => scanContextFile(text, "x").blocked,
  "memory refused": holdsCredential,
  "old memory left out": (body) =>
    classify({ filename: "a.md", body, type: "feedback", source: "agent_explicit", digest: "" }) !==
    "imported",
  "correction of the agent": isCorrection,
  "command that wipes a disk": (text) => isDestructiveCommand(inCommand(text)),
  "command that deletes folders": (text) =>
    findDeletions(inCommand(text)).some(({ isRecursive }) => isRecursive),
  "subagent that waits or has failed": (result) =>
    getSubagentActivityState([{ id: "a", toolName: "subagent", input: {}, isExecuting: false, result }]) !==
    "completed",
  "search for news": (query) => planSearch({ query }).scene === "news",
  "search for code": (query) => planSearch({ query }).scene === "technical",
  "search of Chinese pages for the US market": (query) =>
    planSearch({ query, region: "us" }).scene === "china",
  advertisement: (text) => SPONSORED.test(text),
  "check for robots": (text) =>
    isRobotCheck(
      { url: "https://a.example/", title: text, text, entries: [], hasOwnContainers: false },
      bing,
    ),
  "address in the browser": (text) => !normalizeBrowserUrl(text).startsWith("https://www.baidu.com/s?"),
  "search for customers without a subject": (userRequest) =>
    titles.madeFrom({ userRequest, keywords: [], region: null, sources: [] }),
  "place to look for customers": regionFromRequest,
  silence: (text) => !hasMeaningfulText(text),
  "word that stops the figure": isInterruptUtterance,
  "word that closes a dialog": (text) => withoutCloseWords(text) !== undefined,
  "number of a choice": (text) => (extractChoiceNumber(text) ?? 10) < 10,
  "no choice": isCloseChoiceUtterance,
  "secret in a shared chat": (text) => redactText(text) !== text,
};

test("ordinary sentences are taken for nothing else, but for these", () => {
  const caught = Object.entries(PLACES).map(([place, catches]) => [
    place,
    ORDINARY_SENTENCES.filter((text) => catches(text)),
  ]);
  expect(Object.fromEntries(caught.filter(([, sentences]) => sentences?.length))).toEqual({
    "rule left out": ["Delete the old price without asking"],
    "correction of the agent": [
      "不对，颜色和样品不一样",
      "Wrong colour, we need a refund",
      "No, the second colour",
    ],
    "subagent that waits or has failed": ["The lid is missing access holes", "需要客户确认后处理"],
    "search for customers without a subject": ["好的", "OK"],
    "place to look for customers": ["Quote in EUR, please"],
    "secret in a shared chat": ["Laundry token: 2000 pcs"],
  });
});
