import { expect, test } from "vitest";
import { changesOf, ORDINARY_TEXTS } from "../../../../e2e/support/ordinaryTexts.ts";
import { extractNextStepOptions, optionsInLines, stripNextSteps } from "./nextSteps.ts";

const labelsOf = (answer: string) => extractNextStepOptions(answer).map(({ label }) => label);

test.each([
  [
    "结果如下。\n\n## 下一步建议\n您可以选择：\n\n1. **给三家写信**\n二、 导出表格\n谢谢\n3. 不算",
    ["给三家写信", "导出表格"],
  ],
  ["好的。\n接下来您可以：\n3. 写信\n5. 导出\n## 附录\n6. 不算", ["写信", "导出"]],
  ["Three fit.\n\n**Next steps**\n1) Write\n2) Call", ["Write", "Call"]],
  ["接下来我查了汉堡。\n1. Nordstern\n2. Elbe", []],
  ["需求在涨。\n接下来三个月的需求预测：\n1. 六月：1200 套\n2. 七月：1500 套\n\n建议尽早备货。", []],
])("finds the steps that an answer offers: %j", (answer, labels) => {
  expect(labelsOf(answer)).toEqual(labels);
  const rest = stripNextSteps(answer);
  expect(rest).toBe(labels.length > 0 ? answer.split("\n")[0] : answer);
});

test.each([
  [
    "the last list is the offer",
    "下一步计划：\n1. 六月备货\n2. 七月发货\n\n## 接下来\n1. 写信\n2. 导出",
    ["写信", "导出"],
    "下一步计划：\n1. 六月备货\n2. 七月发货",
  ],
  [
    "what stands indented belongs to the step above it",
    "好的。\n## 下一步\n1. 写信\n   - 附上报价\n   1. 先写给汉堡\n2. 导出",
    ["写信", "导出"],
    "好的。",
  ],
  [
    "a result in the line of the offer is no part of it",
    "找到三家进口商，Nordstern 最合适。接下来您可以：\n1. 写信\n2. 导出",
    ["写信", "导出"],
    "找到三家进口商，Nordstern 最合适。",
  ],
])("%s", (_, answer, labels, rest) => {
  expect(labelsOf(answer)).toEqual(labels);
  expect(stripNextSteps(answer)).toBe(rest);
});

test("reads the steps that a model lists, numbered from one", () => {
  expect(optionsInLines("①、写信\n\n2. `导出`\n③打电话")).toEqual([
    { index: 1, label: "写信" },
    { index: 2, label: "导出" },
    { index: 3, label: "③打电话" },
  ]);
});

test.each<[string, (text: string) => string | undefined, object]>([
  ["an answer offers", (text) => labelsOf(`好的。\n## 下一步\n1. **${text}**`)[0], { "# 5": "5" }],
  ["a model lists", (text) => optionsInLines(`1. **${text}**`)[0]?.label, {}],
])("what %s keeps its words, as far as they stand in one line", (_, labelOf, changes) => {
  expect(changesOf(ORDINARY_TEXTS.map(labelOf))).toEqual({
    "    four blanks": "four blanks",
    "Weg 1\n53111 Bonn": "Weg 1",
    "one\n\nline between": "one",
    ...changes,
  });
});
