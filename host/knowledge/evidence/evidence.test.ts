import { expect, test } from "vitest";
import { Folder } from "../../../e2e/knowledge/knowledgeFiles.ts";
import { findSuspects } from "./candidates.ts";
import { checkEvidence } from "./checkEvidence.ts";
import { formatEvidenceReport } from "./formatEvidenceReport.ts";
import { sourceBody } from "./parseDocument.ts";

test.each<[string, string, string[]]>([
  ["单价 3.5，数量 12，2024-05 交货", "13.5 与 3.55，12%，2024-05-17", ["2024-05", "3.5", "12"]],
  ["单价 3.5，数量 1,200 只，重 25kg", "单价3.5美元，1,200只，25kg。", []],
  ["数量 200", "共 1,200 只", ["200"]],
  ["单价 3.85，2026-03-15 交货", "## 工作表：报价\n\n保温杯,480,3.85,2026-03-15", []],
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
  expect(findSuspects(page, [sourceBody(source)]).map(({ value }) => value)).toEqual(suspects);
});

test("citations are followed inside the folder, and never out of it", async () => {
  const page = (source: string) => `# Page\n\n> 来源：${source}\n\n数量 480`;
  const folder = Folder.temporary({
    "outside.md": "480",
    "kb/.raw/cited 1.md": "480",
    "kb/.raw/other.md": "481",
    "kb/.raw/forgotten.txt": "",
    "kb/.raw/skipped.md": "",
    "kb/.raw/original.pdf": "",
    "kb/log.md": "## [2026-01-01] ingest | no material: .raw/skipped.md",
    "kb/a/_index.md": "# a",
    "kb/a/archived.md": "# Page\n> Archived: 2025",
    "kb/a/bare.md": "# Page",
    "kb/a/escapes.md": page("[x](../../outside.md)"),
    "kb/a/good.md": page("[x](../.raw/cited%201.md)；对话综合; https://a.com"),
    "kb/a/missing.md": page("notes/missing.txt"),
    "kb/a/wrong.md": page(".raw/other.md"),
  });
  const report = await checkEvidence(folder.at("kb"));
  expect(formatEvidenceReport(report, 2).split("\n").filter(Boolean).slice(1, -1)).toEqual([
    "## 保真嫌疑（数字、日期、引文在来源中找不到）",
    "a/wrong.md",
    "- 480",
    "## 证据错误（无法核对的页面）",
    "a/bare.md",
    "- 缺少来源字段",
    "a/escapes.md",
    "- 来源指向知识库与原始资料之外：../../outside.md",
    "- …另有 1 条，先处理上面这些",
    "## 未被任何页面引用的原始资料",
    "- forgotten.txt",
    "## 汇总",
    "1 个保真嫌疑，3 个证据错误，1 份未被引用的原始资料。",
    "另有 1 条外部链接和 1 条无法机器核对的来源说明（对话综合、作者署名等）。",
  ]);
});
