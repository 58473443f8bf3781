import { expect, test } from "vitest";
import { textResult } from "./Tool.ts";
import { UndoneCalls } from "./UndoneCalls.ts";

const [ANNA, BO] = ["anna@buyer.example", "bo@buyer.example"];

test.each([
  [
    "is refused, and then leaves as one to each",
    [
      [[ANNA, BO], false],
      [[ANNA], true],
      [["Bo@buyer.example"], true],
    ],
    [],
  ],
  [
    "then reaches one of two",
    [
      [[ANNA, BO], false],
      [[ANNA], true],
    ],
    [`send: ${BO}`],
  ],
  [
    "fails twice after an earlier one",
    [
      [[ANNA], true],
      [[ANNA], false],
      [[ANNA], false],
      [[BO], true],
    ],
    [`send: ${ANNA}`],
  ],
  [
    "names nobody's address at first",
    [
      [["Anna"], false],
      [[ANNA], true],
    ],
    [],
  ],
  ["never names an address", [[["Anna"], false]], ["send"]],
] as [string, [string[], boolean][], string[]][])("a mail that %s", (_, mails, lines) => {
  const undone = new UndoneCalls({ withMails: true });
  for (const [place, [recipients, hasLeft]] of mails.entries()) {
    undone.follow({
      type: "tool_execution_end",
      toolCallId: `${place}`,
      toolName: "send",
      args: { place },
      reach: { sends: [{ recipients, subject: "Prices", attachments: [] }] },
      result: textResult(""),
      isError: !hasLeft,
      hasRun: true,
    });
  }
  expect(undone.lines).toEqual(lines);
});
