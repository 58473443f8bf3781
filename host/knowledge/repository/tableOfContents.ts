import { encodeLinkTarget, escapeLinkText } from "../../../shared/knowledge/pageLinks.ts";
import { isMarkdownFile, linesOf } from "../common/markdown.ts";
import { calendarDate, compareChinese } from "../common/text.ts";
import type { RepositoryPage } from "./pageMetadata.ts";

export const CONTENTS_HEADING = "# 知识库目录";

export function tableOfContents(
  pages: readonly (RepositoryPage & { modified: Date })[],
  log: string,
): string {
  const dates = updatedDatesFromLog(log);
  const byCategory = Map.groupBy(pages, ({ path }) =>
    path.includes("/") ? (path.split("/")[0] ?? "") : "未分类",
  );
  const sections = [...byCategory]
    .sort(([left], [right]) => compareChinese(left, right))
    .map(([category, members]) => {
      const lines = members
        .sort((left, right) => compareChinese(left.title, right.title))
        .map(({ title, path, summary, sources, modified }) => {
          const cited = sources.length > 0 ? `来源 ${sources.length}` : "待补来源";
          const metadata = `更新 ${dates.get(path) ?? calendarDate(modified)} · ${cited}`;
          return `- [${escapeLinkText(title)}](./${encodeLinkTarget(path)}) — ${summary || "暂无摘要"}（${metadata}）`;
        });
      return [`## ${category}`, ...lines].join("\n");
    });
  return `${[CONTENTS_HEADING, ...sections].join("\n\n")}\n`;
}

/** For each page, the day of the last entry that names it. */
function updatedDatesFromLog(log: string): Map<string, string> {
  const dates = new Map<string, string>();
  let date: string | undefined;
  for (const line of linesOf(log)) {
    date = /^##\s*\[(\d{4}-\d\d-\d\d)\]/.exec(line)?.[1] ?? date;
    // "- Raw: a.md" tells what was read, not what was changed.
    if (!date || !line.startsWith("- ") || /^- [\w\u4e00-\u9fff]{1,16}[:：]/.test(line)) continue;
    for (const item of line.slice(2).split(","))
      if (isMarkdownFile(item.trim())) dates.set(item.trim(), date);
  }
  return dates;
}
