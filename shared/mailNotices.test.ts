import { expect, test } from "vitest";
import type { ChatToolCall } from "./conversation.ts";
import { mailNotices } from "./mailNotices.ts";

const call = (name: string, to: string, state?: "sent" | "failed"): ChatToolCall => ({
  id: `${name} ${state}`,
  name,
  input: { to: [`Anna <${to}>`] },
  isExecuting: false,
  isError: state === "failed",
  ...(state && {
    noticeCard: {
      type: "sent-mail",
      id: state,
      sentMail: { subject: "Prices", recipients: [to], rejected: [], state },
    },
  }),
});
const chatCall = (target_id: string, state: "sent" | "failed", recipients: string[] = []): ChatToolCall => ({
  ...call("send_channel_message", "", state),
  input: { target_id, message: "We are closed" },
  noticeCard: {
    type: "sent-mail",
    id: target_id,
    sentMail: { subject: "We are closed", recipients, rejected: [], state, isChatMessage: true },
  },
});

test("a chat message that has not reached one customer is told, though others have got the same", () => {
  const calls = [
    chatCall("Anna", "failed"),
    chatCall("Kim", "failed"),
    chatCall("slack:U1", "sent", ["Kim Larsen (slack)"]),
  ];
  expect(mailNotices(calls).map(({ id }) => id)).toEqual(["Anna", "slack:U1"]);
});

const refused = call("email_send", "anna@buyer.example", "failed");

test.each([
  ["has left at the second try", call("email_send", "Anna@buyer.example", "sent"), ["sent"]],
  ["turns out to have its answer already", call("email_send", "anna@buyer.example"), []],
  ["is only looked for", call("email_search", "anna@buyer.example"), ["failed"]],
  ["is followed by another customer's", call("email_send", "bo@buyer.example", "sent"), ["failed", "sent"]],
])("of a refused mail that %s the user reads what is true", (_, next, states) => {
  expect(mailNotices([refused, next]).map(({ sentMail }) => sentMail.state)).toEqual(states);
});
