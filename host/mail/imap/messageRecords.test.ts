import { expect, test } from "vitest";
import { rawMessage } from "../../../e2e/support/mail/messages.ts";
import { toSummary } from "./messageRecords.ts";

test.each([
  ["Please copy my colleague Giulia, ", "giulia.ferri@conti-luce.example, from January on."],
  ["请把报价抄送给我们的采购：", "giulia.ferri@conti-luce.example，谢谢。"],
  ["The price that we agreed on is USD ", "11.70 for each of them."],
])("the words shown of a mail hold no half of what follows %s", async (before, after) => {
  const source = rawMessage({}, "…".repeat(117 - before.length) + before + after);
  const place = { accountId: "a", mailbox: "INBOX" };
  const { snippet = "" } = await toSummary({ uid: 1, source } as never, place);
  expect(snippet.endsWith(before.trim())).toBe(true);
});
