import { expect, test } from "vitest";
import type { ChatToolCall, SentMailNotice } from "./conversation.ts";
import { mailNotices } from "./mailNotices.ts";

const call = (state: SentMailNotice["sentMail"]["state"], ...recipients: string[]): ChatToolCall => ({
  id: state,
  name: "email_send",
  input: {},
  isExecuting: false,
  noticeCard: {
    type: "sent-mail",
    id: state,
    sentMail: { subject: "Prices", recipients, rejected: [], state },
  },
});

const [anna, bo] = ["anna@buyer.example", "bo@buyer.example"];

test.each([
  ["has left at the second try", [anna], ["Anna@buyer.example"], ["sent"]],
  ["is followed by another customer's", [anna], [bo], ["failed", "sent"]],
  ["has then reached one of its two recipients", [anna, bo], [anna], ["failed", "sent"]],
])("what stands below the answer of a refused mail that %s", (_, refused, reached, states) => {
  const notices = mailNotices([call("failed", ...refused), call("sent", ...reached)]);
  expect(notices.map(({ sentMail }) => sentMail.state)).toEqual(states);
});
