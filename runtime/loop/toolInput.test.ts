import { expect, test } from "vitest";
import { flag, lenient, makeSchema, number, text, texts } from "./inputSchema.ts";
import { defineTool, textResult } from "./Tool.ts";
import { toolInput } from "./toolInput.ts";

const mail = defineTool({
  name: "send",
  description: "Sends a mail",
  parameters: makeSchema(
    {
      to: lenient(texts(), { also: ["recipients"] }),
      body: lenient(text(), { asWritten: true, also: ["content"] }),
      subject: text(),
      name: text(),
      urgent: flag(),
      priority: { type: "string", enum: ["low", "very-high"] },
      copies: { type: "integer", minimum: 1, maximum: 9, default: 1 },
      answers: makeSchema({ uid: number(), folder: text() }, ["uid"]),
      headers: { type: "object", additionalProperties: { type: "string" } },
    },
    ["to", "body"],
  ),
  reach: () => ({}),
  execute: async () => textResult(""),
});

const given = (written: Record<string, unknown>) => toolInput(mail, { arguments: written });

const plain = { to: ["a@b.c"], body: "Hi", copies: 1 };

test.each([
  ["one value for a list", { to: "a@b.c", body: "Hi" }, plain],
  ["a list as a text", { to: '["a@b.c"]', body: "Hi" }, plain],
  ["other names and spellings", { Recipient: "a@b.c", content: "Hi" }, plain],
  ["the whole input in a member", { arguments: '{"to":["a@b.c"],"body":"Hi"}' }, plain],
  ["what was left out in so many words", { ...plain, subject: " ", urgent: null, cc: "" }, plain],
  ["a text that is to stay as it is", { ...plain, body: " " }, { ...plain, body: " " }],
  [
    "numbers and truths as texts",
    { ...plain, urgent: "False", copies: "5" },
    { ...plain, urgent: false, copies: 5 },
  ],
  ["a choice in other letters", { ...plain, priority: "Very high" }, { ...plain, priority: "very-high" }],
  ["the usual word of other tools", { ...plain, title: "Hi" }, { ...plain, name: "Hi" }],
  ["an object by the one thing that it needs", { ...plain, answers: "7" }, { ...plain, answers: { uid: 7 } }],
  ["an object as a text", { ...plain, answers: '{"uid":"7"}' }, { ...plain, answers: { uid: 7 } }],
  ["members of any name", { ...plain, headers: { port: 80 } }, { ...plain, headers: { port: "80" } }],
])("%s is understood", (_what, written, meant) => {
  expect(given(written)).toEqual(meant);
});

test.each([
  [{ ...plain, sender: "x" }, 'there is no parameter "sender"; there are: to, body, subject, name, urgent'],
  [{ to: [] }, '"body" is missing'],
  [{ ...plain, body: "", to: " " }, '"to" is missing'],
  [{ ...plain, to: [{ name: "Marco" }] }, '"to[0]" must be a text'],
  [{ ...plain, recipients: ["d@e.f"] }, '"to" is given twice'],
  [{ ...plain, copies: 2.5 }, '"copies" must be a whole number (1 to 9)'],
  [{ ...plain, urgent: "soon" }, '"urgent" must be true or false'],
  [{ ...plain, sender: "x", from: "y" }, 'there is no parameter "sender", "from"; there are: to'],
  [{ ...plain, priority: "high" }, '"priority" must be one of: low, very-high'],
  [
    { ...plain, answers: { id: 7 } },
    'there is no parameter "answers.id"; there are: uid, folder; "answers.uid" is missing',
  ],
])("%j is refused", (written, refusal) => {
  expect(() => given(written)).toThrow(`Wrong arguments: ${refusal}`);
});
