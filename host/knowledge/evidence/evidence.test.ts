import { rmSync } from "node:fs";
import { expect, test } from "vitest";
import { Folder, handWrittenPage } from "../../../e2e/knowledge/knowledgeFiles.ts";
import { WikiVault } from "../vault/WikiVault.ts";
import { EvidenceCheck } from "./EvidenceCheck.ts";
import { formatEvidenceReport } from "./formatEvidenceReport.ts";
import { findSuspects, SourceText } from "./SourceText.ts";

test.each<[string, string, string[]]>([
  ["单价 3.5，数量 12，2024-05 交货", "13.5 与 3.55，12%，2024-05-17", ["2024-05", "3.5", "12"]],
  ["单价 3.5，数量 1,200 只，重 25kg", "单价3.5美元，1,200只，25kg。", []],
  ["数量 200", "共 1,200 只", ["200"]],
  ["单价 3.85，2026-03-15 交货", "## 工作表：报价\n\n保温杯,480,3.85,2026-03-15", []],
  ["单价 3.85，数量 480", "# 报价\n\n> Original: 报价.csv\n\n保温杯,480,3.85", []],
  ["单价 4,20，另 4.20、12.00", "## 工作表：报价\n\n保温杯,480,4.2,12", []],
  ["单价 12.00 或 1,200", "12 pieces, price 1.2", ["12.00", "1,200"]],
  ["12. 共 3 家 [[客户 2024]] [页](a/2025.md) https://a.com/77 `88` [13]\n```\n99\n```", "无", []],
  ["他说“we ship within thirty days”。", "Yes, we ship\nwithin thirty days.", []],
  [
    "> 这是一句来源里并不存在的很长的引文。\n\n“十四个字的引文不算作候选引文”",
    "无",
    ["这是一句来源里并不存在的很长的引文"],
  ],
  ["# 页\n> 更新：2026-01-01\n\n> 状态：有争议\n> 另一来源说 45\n\n数量 46", "无", ["46"]],
  ["数量 2026", "# 标题 2026\n\n> Imported: 2026\n\n正文", ["2026"]],
])("%j beside %j has the suspects %j", (page, source, suspects) => {
  expect(findSuspects(page, [new SourceText(source)]).map(({ value }) => value)).toEqual(suspects);
});

test("citations are followed inside the folder, and never out of it", async () => {
  const page = (title: string, ...sources: string[]) => ({
    [`kb/a/${title}.md`]: handWrittenPage(title, "a", "数量 480", `sources: ${JSON.stringify(sources)}`),
  });
  const archived = {
    "kb/a/archived.md": handWrittenPage("archived", "a", "> 已归档：2026-01-01", "sources: []"),
  };
  const folder = Folder.temporary({
    "outside.md": "480",
    "kb/.raw/cited 1.md": "480",
    "kb/.raw/other.md": "481",
    "kb/.raw/forgotten.txt": "",
    "kb/.raw/skipped.md": "",
    "kb/.raw/import/content.md": "480",
    "kb/.raw/import/original.txt": "480",
    "kb/log.md": "## [2026-01-01] ingest | no material: .raw/skipped.md",
    ...archived,
    ...page("bare"),
    ...page("escapes", "[x](../../outside.md)"),
    ...page(
      "good",
      "[x](../.raw/cited%201.md)；对话综合; https://a.com",
      "/elsewhere/note.txt",
      "offer 2024.txt",
    ),
    ...page("in brackets", "[x](<../.raw/cited 1.md>)"),
    ...page("missing", "notes/missing.txt"),
    ...page("wrong", ".raw/other.md"),
    ...page("wrong too", "[[wrong]]", "../.raw/other.md"),
  });
  folder.write(page("absolute", folder.at("kb/.raw/import/original.txt"), folder.at("kb/.raw/gone.md")));
  const vault = new WikiVault(folder.at("kb"));
  const { pages } = await vault.scanPages();
  const check = new EvidenceCheck(vault.layout);
  const articles = await check.check(pages);
  const unreferenced = await check.unreferencedSources(pages, articles);
  expect(formatEvidenceReport(articles, unreferenced, 3).split("\n").filter(Boolean).slice(1, -1)).toEqual([
    "## 保真嫌疑（数字、日期、引文在来源中找不到）",
    "a/wrong.md",
    "- 480",
    "## 证据错误（无法核对的页面）",
    "a/absolute.md",
    `- 来源无法解析：${folder.at("kb/.raw/gone.md")}`,
    "a/bare.md",
    "- 缺少来源字段",
    "a/escapes.md",
    "- 来源指向知识库与原始资料之外：../../outside.md",
    "- …另有 1 条，先处理上面这些",
    "## 未被任何页面引用的原始资料",
    "- .raw/forgotten.txt",
    "## 汇总",
    "1 个保真嫌疑，4 个证据错误，1 份未被引用的原始资料。",
    "另有 1 条外部链接和 3 条无法机器核对的来源说明（对话综合、作者署名等）。",
  ]);
});

test("a finding holds until the page or its source changes", async () => {
  const source = ".raw/prices.md";
  const page = (price: string) => handWrittenPage("Price", "a", `单价 ${price}`, `sources: [${source}]`);
  const folder = Folder.temporary({ [source]: "单价 3.85", "a/Price.md": page("3.85") });
  const vault = new WikiVault(folder.path);
  const check = new EvidenceCheck(vault.layout);
  const suspects = async () =>
    (await check.check((await vault.scanPages()).pages)).flatMap((article) => article.suspects);
  expect(await suspects()).toEqual([]);
  folder.write({ [source]: "单价 4.85" });
  expect(await suspects()).toMatchObject([{ value: "3.85" }]);
  expect(await suspects()).toMatchObject([{ value: "3.85" }]);
  rmSync(folder.at(source));
  expect(await suspects()).toEqual([]);
  folder.write({ [source]: "单价 4.85", "a/Price.md": page("4.85") });
  expect(await suspects()).toEqual([]);
});
