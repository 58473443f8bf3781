import { expect, test } from "vitest";
import type { ConversationIndexEntry } from "../../../shared/conversation.ts";
import { searchConversations } from "./searchConversations.ts";

const entry = (title: string, updatedAt: number, pinned?: boolean): ConversationIndexEntry => ({
  id: title,
  title,
  updatedAt,
  pinned,
  createdAt: 0,
  messageCount: 0,
  workspacePath: null,
});
const entries = [
  entry("Monthly report", 9, true),
  entry("Report for May", 2),
  entry("Report for June", 3),
  entry("[Attachment: `a.csv`] report", 1),
  entry("[Attachment: `b.csv`]", 4),
  entry("Offer", 5),
  entry("İstanbul", 0),
];

test.each([
  [" Report ", ["[Attachment: `a.csv`] report", "Report for June", "Report for May", "Monthly report"]],
  ["b.csv", ["[Attachment: `b.csv`]"]],
  ["a.csv", []],
  ["istanbul", ["İstanbul"]],
  ["ISTÂN", ["İstanbul"]],
  [
    "",
    [
      "Monthly report",
      "Offer",
      "[Attachment: `b.csv`]",
      "Report for June",
      "Report for May",
      "[Attachment: `a.csv`] report",
      "İstanbul",
    ],
  ],
])("%j finds %j", (query, titles) => {
  expect(searchConversations(entries, query).map(({ title }) => title)).toEqual(titles);
});
