/*
 * Collects the problems of a wiki in one list, in the order in which the checks run: malformed
 * pages, the checks of each page, orphans, and last the capture queue. Each `Failure` is built as
 * a value for the report and not thrown, so one page can get several issues. Title groups and
 * index targets are gathered before the page loop, because its checks look things up in them.
 */
import { readFile } from "node:fs/promises";
import { Failure, type FailureReport } from "../../../shared/failures/Failure.ts";
import { isEvidenceCategory } from "../../../shared/knowledge/records.ts";
import type {
  WikiLintIssue,
  WikiLintReport,
  WikiPage,
  WikiQueueStatus,
} from "../../../shared/knowledge/wiki.ts";
import { TimeSlices } from "../common/TimeSlices.ts";
import { isMissing, SourceFinder } from "./SourceFinder.ts";
import { categoryLinkTarget } from "./WikiIndexes.ts";
import type { WikiLayout } from "./WikiLayout.ts";
import type { PageScan } from "./WikiPageScanner.ts";
import { buildInbound, linkTargetsOf } from "./wikiLinks.ts";

/** Looks for problems in the whole wiki. It only reports them, and changes no file. */
export async function lintVault(
  layout: WikiLayout,
  { pages, malformed }: PageScan,
  queue: WikiQueueStatus,
  unreadableCaptures: readonly ({ path: string } & FailureReport)[],
): Promise<WikiLintReport> {
  const issues: WikiLintIssue[] = [];
  const reporter =
    (severity: WikiLintIssue["severity"]) =>
    (
      check: WikiLintIssue["check"],
      page: string,
      problem: string | FailureReport,
      suggestion: string,
      target?: string,
    ) => {
      // Plain text becomes a report without `code` and `values`, while a `Failure` passes on its
      // own.
      const report: FailureReport = typeof problem === "string" ? { message: problem } : problem;
      const { message: detail, code, values } = report;
      issues.push({ check, severity, page, detail, suggestion, code, values, target });
    };
  const [error, warning] = [reporter("error"), reporter("warning")];

  for (const { path, ...problem } of malformed) {
    error("frontmatter", path, problem, "修复 YAML frontmatter 后重新检查");
  }
  // Serves two checks: shared titles and dead links. Titles match only with the same letter case.
  const titles = Map.groupBy(pages, ({ title }) => title);
  const indexed = await indexedTargets(layout, pages);
  const finder = new SourceFinder(layout, pages);
  const slices = new TimeSlices();
  for (const page of pages) {
    if (slices.isOver) await slices.next();
    const { path, type, title } = page;
    const [folder = ""] = path.split("/");
    // The group holds at least this page, so any other count means a shared title. Two pages with
    // one title give two issues, one for each.
    if (titles.get(title)?.length !== 1) {
      const problem = new Failure("knowledge.titleTaken", { title });
      error("frontmatter", path, problem, "把同名页面的内容合并到一篇，再删除多余的一篇");
    }
    // For a file at the top level, such as `a.md`, `folder` is the file name itself, so a type
    // such as `concept` is reported.
    if (type !== folder) {
      const problem = new Failure("knowledge.wrongFolder", { type, folder });
      error("frontmatter", path, problem, "让 type 与顶层分类目录一致");
    }
    if (!page.summary.trim()) {
      error("frontmatter", path, new Failure("knowledge.summaryMissing"), "补充不超过 200 字的一句话摘要");
    }
    if (page.sources.length === 0)
      warning("source", path, "页面没有来源", "补充 raw 路径、URL 或 conversation");
    for (const { entry } of (await finder.find(page)).filter(isMissing)) {
      error("source", path, `来源不存在：${entry}`, "修正来源路径或恢复原始资料");
    }
    if (!indexed.get(type)?.has(categoryLinkTarget(page))) {
      error("index", path, new Failure("knowledge.notIndexed"), "重建 Wiki 索引");
    }
    // The page of an imported document keeps the document's text unchanged, so dead links in it are no mistake.
    if (isEvidenceCategory(type)) continue;
    for (const target of linkTargetsOf(page)) {
      if (titles.has(target)) continue;
      error("dead-link", path, `链接目标不存在：${target}`, "创建目标页面或修正链接", target);
    }
  }
  const inbound = buildInbound(pages);
  // A single page has nothing to link to, so it is not checked. Otherwise an orphan has neither
  // incoming nor outgoing links, and a dead link counts as outgoing.
  for (const page of pages.length > 1 ? pages : []) {
    if (isEvidenceCategory(page.type)) continue;
    if (!inbound.has(page.title) && linkTargetsOf(page).length === 0) {
      warning("orphan", page.path, "页面没有任何知识链接", "仅在确有语义关联时添加链接");
    }
  }
  for (const { path, ...problem } of unreadableCaptures) {
    error("queue", path, problem, "修复或删除这个 Capture 文件");
  }
  // The failed captures share one issue: 3 of them give one entry with a `count` of 3, placed at
  // their folder.
  if (queue.failed > 0) {
    const problem = new Failure("knowledge.findingsFailed", { count: queue.failed });
    error("queue", ".wiki-pending/failed", problem, "检查失败原因后重新入队");
  }
  return { generatedAt: new Date().toISOString(), pagesScanned: pages.length, issues, queue };
}

/** For each page type, the targets of the links in its category's index. */
async function indexedTargets(
  layout: WikiLayout,
  pages: readonly WikiPage[],
): Promise<Map<string, Set<string | undefined>>> {
  const targets = new Map<string, Set<string | undefined>>();
  for (const type of new Set(pages.map((page) => page.type))) {
    // An index that cannot be read counts as empty, so the pages of its type are reported as not
    // indexed.
    const index = await readFile(layout.categoryIndex(type), "utf8").catch(() => "");
    // Takes what stands in the parentheses: `[A](x/a.md)` gives `x/a.md`. The check above finds a
    // page only if `categoryLinkTarget` returns exactly this text.
    targets.set(type, new Set([...index.matchAll(/\]\(([^()\n]*)\)/g)].map(([, target]) => target)));
  }
  return targets;
}
