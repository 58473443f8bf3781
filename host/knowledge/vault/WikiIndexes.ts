import { readdir } from "node:fs/promises";
import { posix } from "node:path";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import { encodeLinkTarget, escapeLinkText } from "../../../shared/knowledge/pageLinks.ts";
import { CATEGORY_INDEX } from "../../../shared/knowledge/records.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { allDone, fileSignature, readTextIfThere, statOf } from "../common/files.ts";
import { TimeSlices } from "../common/TimeSlices.ts";
import { collapseWhiteSpace, compareChinese, distinct } from "../common/text.ts";
import { isKnowledgeDirectory, type WikiLayout } from "./WikiLayout.ts";

const LATEST_PAGES = 5;

/** The target of the link to this page in its category's index. */
export function categoryLinkTarget({ type, path }: WikiPage): string {
  const isAtHome = path.startsWith(`${type}/`);
  return encodeLinkTarget(isAtHome ? path.slice(type.length + 1) : posix.join("..", path));
}

/** The text of the schema file. Its thresholds are advice for the agent; the program does not enforce them. */
export function schemaText(pages: readonly WikiPage[]): string {
  return [
    "# Wiki Schema",
    "",
    "## Role",
    "main",
    "",
    "## Categories",
    ...distinct(pages.flatMap(({ type }) => (type ? `- ${type}` : []))).sort(),
    "",
    "## Objects",
    "(none yet)",
    "",
    "## Tag Taxonomy (bounded)",
    "",
    "## Numeric Thresholds",
    "- Split a page when it holds two distinct knowledge objects, or remains too long after deduplication.",
    "- Archive a raw source when referenced by 5+ wiki pages.",
    "- Restructure a top-level category at 500+ pages.",
    "- Doctor cadence: 10, 20, 50, 100",
    "",
    "## Page contract",
    "- Required: type, title, summary, status, created, updated, tags, sources, related",
    "",
  ].join("\n");
}

interface WrittenIndex {
  pages: ReadonlySet<WikiPage>;
  /** The pages sorted by title. The next rebuild begins with this order, so that it has little to sort. */
  sorted: WikiPage[];
  signature: string | undefined;
}

/** Writes the root index, the index of each category, and the schema file. Callers must hold `BOOKKEEPING_LOCK`. */
export class WikiIndexes {
  readonly #layout: WikiLayout;
  /**
   * For each page type, its index as it was last written. While its pages and its file stay the same, it is not written
   * again.
   */
  readonly #written = new Map<string, WrittenIndex>();
  readonly #lines = new WeakMap<WikiPage, string>();

  constructor(layout: WikiLayout) {
    this.#layout = layout;
  }

  async rebuild(pages: readonly WikiPage[]): Promise<void> {
    const now = new Date().toISOString();
    const byType = Map.groupBy(pages, ({ type }) => type);
    const folders = await this.categoryFolders();
    const lines = ["# 知识库目录", "", `> 更新于 ${now}`, "", `共 ${pages.length} 篇知识页面。`, ""];
    const sections = [...byType].sort(([left], [right]) => left.localeCompare(right));
    lines.push(...sections.flatMap(([type, members]) => rootSection(type, members)));
    const emptied = folders.filter((name) => !byType.has(name));
    await allDone([
      replaceFile(this.#layout.index, `${lines.join("\n").trimEnd()}\n`),
      ...sections.map(([type, members]) =>
        this.#writeCategory(type, members, now).catch((error) => {
          // A page that was written by hand may have a type that is no valid folder name. That must not stop the
          // rebuild; `lintVault` reports such pages.
          if (folders.includes(type)) throw error;
        }),
      ),
      ...emptied.map((folder) => this.#writeEmptyCategory(folder)),
      this.#writeSchema(schemaText(pages)),
    ]);
  }

  async categoryFolders(): Promise<string[]> {
    const entries = await readdir(this.#layout.root, { withFileTypes: true });
    return entries
      .filter((entry) => entry.isDirectory() && isKnowledgeDirectory(entry.name, 0))
      .map(({ name }) => name);
  }

  async #writeCategory(type: string, members: WikiPage[], now: string): Promise<void> {
    const path = this.#layout.categoryIndex(type);
    const signatureNow = () => statOf(path).then((stats) => stats && fileSignature(stats));
    const before = this.#written.get(type);
    const pages = new Set(members);
    const kept = before?.sorted.filter((page) => pages.has(page)) ?? [];
    const added = members.filter((page) => !before?.pages.has(page));
    const isCurrent = before && added.length === 0 && kept.length === before.sorted.length;
    if (isCurrent && before.signature === (await signatureNow())) return;

    const slices = new TimeSlices();
    const sorted = [...kept, ...added].sort(byTitle);
    const lines = [`# ${type}`, "", `> 更新于 ${now} · ${sorted.length} 篇`, ""];
    for (const page of sorted) {
      lines.push(this.#categoryLine(page));
      if (slices.isOver) await slices.next();
    }
    await replaceFile(path, `${lines.join("\n")}\n`);
    this.#written.set(type, { pages, sorted, signature: await signatureNow() });
  }

  /** Empties the index of a category that has no pages. If the folder has no index, none is created. */
  async #writeEmptyCategory(folder: string): Promise<void> {
    const path = this.#layout.absolute(`${folder}/${CATEGORY_INDEX}`);
    const text = await readTextIfThere(path);
    if (text !== undefined && text !== `# ${folder}\n`) await replaceFile(path, `# ${folder}\n`);
  }

  async #writeSchema(text: string): Promise<void> {
    if (text !== (await readTextIfThere(this.#layout.schema))) await replaceFile(this.#layout.schema, text);
  }

  #categoryLine(page: WikiPage): string {
    const line = this.#lines.get(page) ?? `${listItem(page, categoryLinkTarget(page))} · ${page.status}`;
    this.#lines.set(page, line);
    return line;
  }
}

function rootSection(type: string, members: WikiPage[]): string[] {
  const byAge = (left: WikiPage, right: WikiPage) =>
    left.updated === right.updated ? byTitle(left, right) : left.updated < right.updated ? 1 : -1;
  const latest: WikiPage[] = [];
  for (const page of members) {
    latest.splice(latest.findLastIndex((other) => byAge(other, page) <= 0) + 1, 0, page);
    if (latest.length > LATEST_PAGES) latest.pop();
  }
  const others = members.length - latest.length;
  return [
    `## ${type || "未分类"}（${members.length}）`,
    "",
    ...latest.map((page) => listItem(page, encodeLinkTarget(page.path))),
    ...(others > 0 ? [`- 其余 ${others} 篇请在左侧展开此分类查看。`] : []),
    "",
  ];
}

function listItem({ title, summary }: WikiPage, target: string): string {
  return `- [${escapeLinkText(title)}](${target}) — ${collapseWhiteSpace(summary)}`;
}

function byTitle(left: WikiPage, right: WikiPage): number {
  return compareChinese(left.title, right.title);
}
