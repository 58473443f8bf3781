import { expect, test } from "vitest";
import { SPONSORED } from "../bridge/searchPage/main.ts";
import { ORDINARY_SENTENCES } from "../e2e/support/ordinarySentences.ts";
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
