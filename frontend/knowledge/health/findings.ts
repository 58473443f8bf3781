import type { KnowledgeLintReport } from "../../../shared/knowledge/records.ts";
import { failureInWords } from "../../shell/i18n/failureInWords.ts";

const LISTED_IN_REQUEST = 12;

/** The report's findings as lines of text, by kind. */
export function findingsOf(report: KnowledgeLintReport) {
  const problems = report.indexProblems?.map((problem) => `${problem.page}: ${failureInWords(problem)}`);
  return {
    brokenLinks: report.brokenLinks.map(({ page, target }) => `${page} → ${target}`),
    missingFiles: report.evidence?.unresolvedPages ?? [],
    indexIssues: problems ?? report.indexIssues,
    pending: report.pendingNames ?? report.pendingPaths,
    orphans: report.orphanPages,
    withoutSources: report.pagesWithoutSources,
  };
}

export function issueCountOf(report: KnowledgeLintReport): number {
  return Object.values(findingsOf(report)).flat().length;
}

/**
 * The request is for the model, so it is in Chinese whatever language the user has chosen. It names every tool to use,
 * so that it works without a skill.
 */
export function repairRequest(report: KnowledgeLintReport): string {
  const findings = findingsOf(report);
  const line = (values: string[], what: string) =>
    values.length > 0 ? [`- ${values.length} ${what}：${values.slice(0, LISTED_IN_REQUEST).join("、")}`] : [];
  const suspects = report.evidence?.suspectCount ?? 0;
  const details = [
    ...line(findings.pending, "篇资料还没有整理进主题页面"),
    ...line(findings.orphans, "篇页面缺少合理关联"),
    ...line(findings.brokenLinks, "个页面链接已失效"),
    ...line(findings.withoutSources, "篇页面没有注明出处"),
    ...line(report.indexIssues, "个目录问题"),
    ...line(findings.missingFiles, "篇页面引用的来源找不到对应文件"),
    ...(suspects > 0
      ? [`- 有 ${suspects} 个数字、日期或引文在来源里找不到原文（可能是推导值，也可能是记错了）`]
      : []),
  ];
  return [
    "/wiki 请帮我检查并修复当前知识库。",
    "",
    "这是刚才的检查结果：",
    ...(details.length > 0 ? details : ["- 当前没有明显问题，请再检查一次并告诉我是否需要优化。"]),
    "",
    "请先调用 wiki_status 和 wiki_doctor 复核。机械且语义明确的问题可以用 wiki_read、wiki_query 和 wiki_write 修复；无法确定页面关系或真实出处时只报告，不能编造来源，也不要修改 .raw 原始资料。不要为了消除孤立页制造无意义链接。完成后再次调用 wiki_doctor，并用简单的话告诉我修复了什么。",
  ].join("\n");
}
