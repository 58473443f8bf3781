import { readFile } from "node:fs/promises";
import { resolve } from "node:path";
import type {
  WikiLintIssue,
  WikiLintReport,
  WikiPage,
  WikiQueueStatus,
} from "../../../shared/knowledge/wiki.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { isInside } from "../../storage/isInside.ts";
import { exists } from "../common/files.ts";
import { withSlashes } from "../common/text.ts";
import { categoryLinkTarget } from "./WikiIndexes.ts";
import type { WikiLayout } from "./WikiLayout.ts";
import type { PageScan } from "./WikiPageScanner.ts";
import { buildInbound, linkTargetsOf } from "./wikiLinks.ts";

export const DEAD_LINK = "链接目标不存在：";

/** The path into the raw layer that a page's source names; nothing for addresses and other texts. */
export function localSourcePath(source: string): string | undefined {
  const text = source.trim();
  if (/^https?:\/\//i.test(text)) return undefined;
  const linked = /\]\(((?:[^()]|\([^()]*\))+)\)/.exec(text)?.[1];
  const target = linked
    ? percentDecoded(linked)
    : (/^\[\[([^\]|]+)(?:\|[^\]]*)?\]\]$/.exec(text)?.[1] ?? text);
  const path = withSlashes(target.trim()).replace(/^\//, "");
  if (path.startsWith(".raw/")) return path;
  return path.startsWith("raw/") ? `.${path}` : undefined;
}

/** Nothing when the path leads out of the root. */
export function sourceFile(layout: WikiLayout, localPath: string): string | undefined {
  const file = resolve(layout.root, localPath);
  return isInside(layout.root, file) ? file : undefined;
}

/** Only reports; it changes no file. */
export async function lintVault(
  layout: WikiLayout,
  { pages, malformed }: PageScan,
  queue: WikiQueueStatus,
): Promise<WikiLintReport> {
  const issues: WikiLintIssue[] = [];
  const reporter =
    (severity: WikiLintIssue["severity"]) =>
    (check: WikiLintIssue["check"], page: string, detail: string, suggestion: string) => {
      issues.push({ check, severity, page, detail, suggestion });
    };
  const [error, warning] = [reporter("error"), reporter("warning")];

  for (const { path, message } of malformed) {
    error("frontmatter", path, message, "修复 YAML frontmatter 后重新检查");
  }
  const titles = new Set(pages.map(({ title }) => title));
  const indexed = await indexedTargets(layout, pages);
  for (const page of pages) {
    const { path, type } = page;
    const [folder] = path.split("/");
    if (type !== folder) {
      error("frontmatter", path, `type=${type} 与目录 ${folder} 不一致`, "让 type 与顶层分类目录一致");
    }
    if (!page.summary.trim()) error("frontmatter", path, "缺少摘要", "补充不超过 200 字的一句话摘要");
    if (page.sources.length === 0)
      warning("source", path, "页面没有来源", "补充 raw 路径、URL 或 conversation");
    for (const source of page.sources) {
      if (await isMissingSource(layout, source)) {
        error("source", path, `来源不存在：${source}`, "修正来源路径或恢复原始资料");
      }
    }
    if (!indexed.get(type)?.has(categoryLinkTarget(page)))
      error("index", path, "分类索引缺少页面", "重建 Wiki 索引");
    for (const target of linkTargetsOf(page)) {
      if (!titles.has(target)) error("dead-link", path, DEAD_LINK + target, "创建目标页面或修正链接");
    }
  }
  const inbound = buildInbound(pages);
  for (const page of pages.length > 1 ? pages : []) {
    if (!inbound.has(page.title) && linkTargetsOf(page).length === 0) {
      warning("orphan", page.path, "页面没有任何知识链接", "仅在确有语义关联时添加链接");
    }
  }
  if (queue.failed > 0) {
    error("queue", ".wiki-pending/failed", `${queue.failed} 个 Capture 已耗尽重试`, "检查失败原因后重新入队");
  }
  return { generatedAt: new Date().toISOString(), pagesScanned: pages.length, issues, queue };
}

/** By type, the link targets in that category's index. */
async function indexedTargets(
  layout: WikiLayout,
  pages: readonly WikiPage[],
): Promise<Map<string, Set<string | undefined>>> {
  const targets = new Map<string, Set<string | undefined>>();
  for (const type of new Set(pages.map((page) => page.type))) {
    const index = await readFile(layout.categoryIndex(type), "utf8").catch(() => "");
    targets.set(type, new Set([...index.matchAll(/\]\(([^()\n]*)\)/g)].map(([, target]) => target)));
  }
  return targets;
}

async function isMissingSource(layout: WikiLayout, source: string): Promise<boolean> {
  const localPath = localSourcePath(source);
  if (localPath === undefined) return false;
  const file = sourceFile(layout, localPath);
  return file === undefined || !(await exists(file));
}
