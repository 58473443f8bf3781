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
      isRefused: false,
    });
  }
  expect(undone.lines).toEqual(lines);
});

const DENIED = { hasRun: false, isRefused: true, isError: true };
const BROKEN = { hasRun: true, isRefused: false, isError: true };
const DONE = { hasRun: true, isRefused: false, isError: false };
const script = (file: string) => `python3 -c 'wb.save("${file}")'`;

test.each([
  ["denied beside another script", [script("suppliers.xlsx"), DENIED], [script("invoice.xlsx"), DONE], 1],
  ["denied, then allowed", [script("suppliers.xlsx"), DENIED], [script("suppliers.xlsx"), DONE], 0],
  ["denied without a script", ["sed -i s/1/2/ suppliers.csv", DENIED], [script("invoice.xlsx"), DONE], 1],
  ["broken, then done under another name", [script("a.xlsx"), BROKEN], [script("b.xlsx"), DONE], 0],
  ["denied, and only reads", ["cat secret.csv 2>/dev/null", DENIED], ["ls", DONE], 0],
] as const)("a command that is %s", (_, first, second, undoneCount) => {
  const undone = new UndoneCalls();
  for (const [command, outcome] of [first, second]) {
    undone.follow({
      type: "tool_execution_end",
      toolCallId: command,
      toolName: "bash",
      args: { command },
      reach: { runs: [command] },
      result: textResult(""),
      ...outcome,
    });
  }
  expect(undone.ids ?? []).toHaveLength(undoneCount);
});
