import { expect, test } from "vitest";
import type { Reach } from "./Reach.ts";
import { textResult } from "./Tool.ts";
import { UndoneCalls } from "./UndoneCalls.ts";

const mailTo = (...recipients: string[]): Reach => ({
  sends: [{ recipients, subject: "Prices", attachments: [] }],
});
const [ANNA, BO] = ["anna@buyer.example", "bo@buyer.example"];
const [FAILS, WORKS] = [true, false];

test.each<[string, [string, Reach, boolean][], string[]]>([
  [
    "a mail to two that leaves as one to each",
    [
      ["send", mailTo(ANNA, BO), FAILS],
      ["send", mailTo(ANNA), WORKS],
      ["send", mailTo(`Bo <Bo@buyer.example>`), WORKS],
    ],
    [],
  ],
  [
    "a mail to two that reaches one",
    [
      ["send", mailTo(ANNA, BO), FAILS],
      ["send", mailTo(ANNA), WORKS],
    ],
    [`send: ${BO}`],
  ],
  [
    "a second mail to somebody who has had one",
    [
      ["send", mailTo(ANNA), WORKS],
      ["send", mailTo(ANNA), FAILS],
      ["send", mailTo(BO), WORKS],
    ],
    [`send: ${ANNA}`],
  ],
  [
    "a mail to a bare name, whose address the next try has",
    [
      ["send", mailTo("Anna"), FAILS],
      ["send", mailTo(ANNA), WORKS],
    ],
    [],
  ],
  [
    "a file that another tool then writes, and one beside it",
    [
      ["edit", { writes: ["offers/june - eu.csv"] }, FAILS],
      ["edit", { writes: ["offers/july.csv"] }, FAILS],
      ["write", { writes: ["/work/offers/june – eu.csv"] }, WORKS],
      ["write", { writes: ["june.csv"] }, WORKS],
    ],
    ["edit: /work/offers/july.csv"],
  ],
  [
    "a record, beside another one",
    [
      ["task", { keeps: "Call Anna" }, FAILS],
      ["task", { keeps: "Call Bo" }, FAILS],
      ["task", { keeps: "Call Bo" }, WORKS],
    ],
    ["task: Call Anna"],
  ],
  [
    "two records, of which the next try changes one",
    [
      ["mark", { keeps: ["mail 7", "mail 8"] }, FAILS],
      ["mark", { keeps: ["mail 7"] }, WORKS],
    ],
    ["mark: mail 8"],
  ],
  ["a chat message", [["push", { posts: true }, FAILS]], ["push"]],
  ["a command, whose failure may mean anything", [["bash", { runs: ["grep x list.csv"] }, FAILS]], []],
])("what is left undone of %s", (_, calls, lines) => {
  const undone = new UndoneCalls("/work");
  for (const [place, [toolName, reach, isError]] of calls.entries()) {
    const [toolCallId, args] = [`${place}`, { place }];
    const outcome = { result: textResult(""), isError, hasRun: true };
    undone.follow({ type: "tool_execution_end", toolCallId, toolName, args, reach, ...outcome });
  }
  expect(undone.lines).toEqual(lines);
});
