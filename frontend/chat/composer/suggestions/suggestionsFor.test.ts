import { beforeEach, expect, test, vi } from "vitest";
import type { SkillDefinition } from "../../../../shared/skills/SkillDefinition.ts";
import { mentionBeingTyped, skillSuggestions } from "./suggestionsFor.ts";

const skills = ["quote", "报价单", "pdf"].map(
  (name) =>
    ({ name, description: "件 或 德国 27", content: "", filePath: "", skillDir: "" }) as SkillDefinition,
);

beforeEach(() => vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => {} }));

test.each([
  ["/qu", ["quote"]],
  ["Please /qu", ["quote"]],
  ["请用/quo", ["quote"]],
  ["您好，/报", ["报价单"]],
  ["单价8.6元/件，请用/报价", ["报价单"]],
  ["和/或", []],
  ["8.6元/件", []],
  ["8.6元/报", []],
  ["12月/27", []],
  ["客户/德国/报价", []],
  ["在/home/客户/报价", []],
  ["https://a.com/客户/报价", []],
])("behind %j these are offered: %j", (text, names) => {
  const mention = mentionBeingTyped(text);
  const offered = mention ? skillSuggestions(skills, mention, text) : [];
  expect(offered.map(({ name }) => name)).toEqual(names);
});
