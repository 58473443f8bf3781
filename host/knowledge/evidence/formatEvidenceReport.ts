import { type EvidenceArticle, summaryOf } from "./EvidenceCheck.ts";

const NONE = ["", "（无）"];

/** Writes the report for the model. It lists at most `limit` entries for each kind of problem. */
export function formatEvidenceReport(
  articles: readonly EvidenceArticle[],
  unreferenced: readonly string[],
  limit = 40,
): string {
  const { suspectCount } = summaryOf(articles);
  const errorCount = articles.flatMap(errorsOf).length;
  const countOf = (kind: string) =>
    articles.flatMap(({ references }) => references.filter((each) => each.kind === kind)).length;
  const [external, unverifiable] = [countOf("external"), countOf("unverifiable")];
  if (suspectCount + errorCount === 0) {
    const unchecked = external + unverifiable;
    const rest = unchecked > 0 ? `另有 ${unchecked} 条来源是对话综合或 URL，无法机器核对。` : "";
    return `已核对 ${articles.length} 篇页面：没有发现对不上的数字、日期或引文，来源引用全部可解析。${rest}`;
  }

  const tail = (count: number) => (count > limit ? [`- …另有 ${count - limit} 条，先处理上面这些`] : []);
  const byArticle = (count: number, findingsOf: (article: EvidenceArticle) => string[]) => {
    if (count === 0) return NONE;
    let room = limit;
    const lines = articles.flatMap((article) => {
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
    ...byArticle(errorCount, errorsOf),
    "",
    "## 未被任何页面引用的原始资料",
    ...(unreferenced.length > 0
      ? ["", ...unreferenced.slice(0, limit).map((path) => `- .raw/${path}`), ...tail(unreferenced.length)]
      : NONE),
    "",
    "## 汇总",
    "",
    `${suspectCount} 个保真嫌疑，${errorCount} 个证据错误，${unreferenced.length} 份未被引用的原始资料。`,
    `另有 ${external} 条外部链接和 ${unverifiable} 条无法机器核对的来源说明（对话综合、作者署名等）。`,
    "嫌疑值不等于错误：推导值、产品名和有意改写都会出现在这里，需要人工判断。",
  ].join("\n");
}

function errorsOf({ references, isArchived }: EvidenceArticle): string[] {
  if (references.length === 0) return isArchived ? [] : ["缺少来源字段"];
  return references.flatMap(({ kind, raw }) => {
    if (kind === "unresolvable") return `来源无法解析：${raw}`;
    return kind === "escapes" ? `来源指向知识库与原始资料之外：${raw}` : [];
  });
}

function asItem(text: string): string {
  return `- ${text}`;
}
