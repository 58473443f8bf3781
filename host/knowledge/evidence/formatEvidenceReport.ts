import type { EvidenceArticle, EvidenceReport } from "./checkEvidence.ts";

const NONE = ["", "（无）"];

/** For the model: of each kind of finding, the first `limit`. */
export function formatEvidenceReport(report: EvidenceReport, limit = 40): string {
  const { suspectCount, errorCount, unreferencedSources: unreferenced } = report;
  const tail = (count: number) => (count > limit ? [`- …另有 ${count - limit} 条，先处理上面这些`] : []);
  const byArticle = (count: number, findingsOf: (article: EvidenceArticle) => string[]) => {
    if (count === 0) return NONE;
    let room = limit;
    const lines = report.articles.flatMap((article) => {
      const shown = findingsOf(article).slice(0, room);
      room -= shown.length;
      return shown.length > 0 ? ["", article.path, ...shown.map(asItem)] : [];
    });
    return count > limit ? [...lines, "", ...tail(count)] : lines;
  };
  return [
    "# 证据核对",
    "",
    "## 保真嫌疑（数字、日期、引文在来源中找不到）",
    ...byArticle(suspectCount, ({ suspects }) => suspects.map(({ value }) => value)),
    "",
    "## 证据错误（无法核对的页面）",
    ...byArticle(errorCount, ({ errors }) => errors),
    "",
    "## 未被任何页面引用的原始资料",
    ...(unreferenced.length > 0
      ? ["", ...unreferenced.slice(0, limit).map(asItem), ...tail(unreferenced.length)]
      : NONE),
    "",
    "## 汇总",
    "",
    `${suspectCount} 个保真嫌疑，${errorCount} 个证据错误，${unreferenced.length} 份未被引用的原始资料。`,
    `另有 ${report.externalSourceCount} 条外部链接和 ${report.unverifiableSourceCount} 条无法机器核对的来源说明（对话综合、作者署名等）。`,
    "嫌疑值不等于错误：推导值、产品名和有意改写都会出现在这里，需要人工判断。",
  ].join("\n");
}

function asItem(text: string): string {
  return `- ${text}`;
}
