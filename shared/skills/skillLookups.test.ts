import { expect, test } from "vitest";
import { parseSkillFile } from "./parseSkillFile.ts";
import { findMatchingSkills, loadSupportingFile, refreshSkill } from "./skillLookups.ts";

const skillOf = (name: string, head = "") => parseSkillFile(`---\n${head}\n---\nText`, `/${name}/SKILL.md`);
const quote = skillOf("quote", "tags: Sales, 报价");
const skills = [
  quote,
  skillOf("mail", "trigger: sales letters"),
  skillOf("sales", "disable-auto-invoke: true"),
];

const files = new Map([
  ["/quote/SKILL.md", "---\nname: offer\n---\nNew"],
  ["/quote/forms/a.md", "A"],
  ["/quote/../key", "Secret"],
]);
const read = async (path: string) => files.get(path) ?? Promise.reject(new Error("No such file"));

test.each([
  ["nothing   报价", ["quote"]],
  ["SALES", ["mail", "quote"]],
  [" ", []],
])("the query %j finds %j", (query, names) =>
  expect(findMatchingSkills(skills, query).map(({ name }) => name)).toEqual(names),
);

test.each([
  ["quote", { name: "offer", content: "New" }],
  ["gone", { name: "gone", content: "Text" }],
])("the skill %s is read again, and keeps its source", async (name, expected) =>
  expect(await refreshSkill({ ...skillOf(name), source: "user" }, read)).toMatchObject({
    ...expected,
    source: "user",
  }),
);

test.each([
  ["forms/a.md", "A"],
  ["forms/b.md", undefined],
  ["../key", undefined],
])("the supporting file %s gives %j", async (path, text) =>
  expect(await loadSupportingFile(quote, path, read)).toBe(text),
);
