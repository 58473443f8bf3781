import { isAbsolute } from "node:path";
import { flag, makeSchema, text, texts } from "../../../runtime/loop/inputSchema.ts";
import {
  addsToKnowledge,
  hearsOthers,
  keepsWhatItWrites,
  reachesNothing,
} from "../../../runtime/loop/Reach.ts";
import { pathParameter } from "../../../runtime/tools/paths.ts";
import { isEvidenceCategory } from "../../../shared/knowledge/records.ts";
import {
  CAPTURE_ACTIONS,
  CAPTURE_KINDS,
  PAGE_STATUSES,
  type WikiPage,
} from "../../../shared/knowledge/wiki.ts";
import { type BackendToolSpec, defineBackendTool } from "../../agent/tools/BackendToolSpec.ts";
import type { WikiService } from "../WikiService.ts";
import type { PageText, SeenPages } from "./SeenPages.ts";
import { searchAnswer } from "./searchAnswer.ts";
import { MAX_RESULTS_PARAMETER, OFFSET_PARAMETER } from "./toolParameters.ts";
import { HEARD_BY_OTHERS, whereStillFound } from "./whereStillFound.ts";

const NOT_FOUND_YET =
  "它还在队列中，搜索找不到。现在就用 wiki_ingest_claim 认领，写进页面，再调用 wiki_ingest_complete";

export function createWikiTools(
  wiki: () => Promise<WikiService>,
  seen: SeenPages,
  workspacePath: string,
  onClaim: (id: string) => void = () => {},
): BackendToolSpec[] {
  const vault = async () => (await wiki()).vault();
  return [
    defineBackendTool({
      name: "wiki_query",
      description: "整理知识库时搜索页面，返回摘要、正文片段、入链和出链。",
      parameters: makeSchema({ query: text("问题或检索关键词"), max_results: MAX_RESULTS_PARAMETER }, [
        "query",
      ]),
      reach: hearsOthers,
      async execute({ query, max_results: limit = 10 }) {
        const wiki = await vault();
        await wiki.scanPages();
        return searchAnswer(wiki, query, await wiki.query(query, limit));
      },
    }),
    defineBackendTool({
      name: "wiki_read",
      description: "按 wiki 相对路径或唯一页面标题读取完整页面及 frontmatter。路径来自 wiki_query。",
      parameters: makeSchema(
        {
          path: text("例如 concepts/Agent Memory.md，或唯一标题 Agent Memory"),
          offset: OFFSET_PARAMETER,
        },
        ["path"],
      ),
      reach: hearsOthers,
      async execute({ path, offset = 0 }, _signal, keep) {
        const page = await (await vault()).read(path).then(withoutRepetition, async (error) => {
          // The search also finds texts that are no pages yet.
          const text = (await (await wiki()).compatibility()).readWhole(path);
          return text.catch(() => Promise.reject(error));
        });
        return seen.show(page, offset, keep);
      },
    }),
    defineBackendTool({
      name: "wiki_capture",
      description: "把值得长期保留的发现写入可靠 Capture 队列。前台只投递，不直接假装已经完成知识综合。",
      parameters: makeSchema(
        {
          title: text("Capture 标题"),
          body: text("足够让独立 Ingester 理解的事实、背景和结论"),
          capture_kind: {
            type: "string",
            enum: CAPTURE_KINDS,
            description: "chat-only、chat-attached 或 raw-direct",
          },
          evidence: text("chat-only 必须为 conversation；其余类型必须是绝对文件路径"),
          suggested_action: {
            type: "string",
            enum: CAPTURE_ACTIONS,
            description: "建议 create、update 或 augment",
          },
          suggested_pages: texts("可能受影响的 Wiki 页面"),
          attachments: texts("同一证据目录下的附件绝对路径"),
        },
        ["title", "body", "capture_kind", "evidence"],
      ),
      reach: ({ body, evidence, attachments = [] }) => addsToKnowledge(body, [evidence, ...attachments]),
      async execute({ capture_kind: captureKind, evidence, ...input }) {
        if (captureKind !== "chat-only" && !isAbsolute(evidence)) {
          throw new Error("文件型 Capture 的 evidence 必须是绝对路径");
        }
        const capture = await (await vault()).queue.enqueue({
          title: input.title,
          body: input.body,
          captureKind,
          evidence,
          suggestedAction: input.suggested_action,
          suggestedPages: input.suggested_pages,
          attachments: input.attachments,
        });
        return { ...capture, note: NOT_FOUND_YET };
      },
    }),
    defineBackendTool({
      name: "wiki_import",
      description:
        "把本地文件或目录复制进不可变 .raw/，抽取可读正文、写入 Manifest，并为每份资料创建 raw-direct Capture。支持 Word、PDF、Excel、PPT 和文本。",
      parameters: makeSchema(
        {
          path: pathParameter("本地文件或目录的绝对路径", workspacePath),
          category: text("原始资料分类，默认 inbox"),
        },
        ["path"],
      ),
      reach: ({ path }) => addsToKnowledge(path, [path]),
      async execute({ path, category }) {
        return { ...(await (await wiki()).import(path, category)), note: HEARD_BY_OTHERS };
      },
    }),
    defineBackendTool({
      name: "wiki_write",
      description: "创建或整页替换一篇 Wiki 页面，自动维护 frontmatter、索引和日志。",
      parameters: makeSchema(
        {
          title: text("全库唯一页面标题，同时作为文件名"),
          type: text("动态分类目录，例如 concepts、entities、domains"),
          content: text("完整的 Markdown 正文"),
          summary: text("不超过 200 字符的索引摘要"),
          status: {
            type: "string",
            enum: PAGE_STATUSES,
            description: "seed、developing、mature 或 evergreen",
          },
          tags: texts(),
          sources: texts("正文依据的全部来源：.raw/ 路径、URL 或 conversation"),
          related: texts("相关页面标题或 Wiki 路径"),
          extra_frontmatter: {
            type: "object",
            additionalProperties: true,
            description: "模式特有的扁平元数据",
          },
        },
        ["title", "type", "content", "sources"],
      ),
      reach: ({ content }) => addsToKnowledge(content),
      async execute({ extra_frontmatter: extraFrontmatter, ...page }, _signal, keep) {
        const pages = await vault();
        const written = await pages.writePage({ ...page, extraFrontmatter }, { checkReplaced: seen.check });
        const notes = [seen.addWritten(written, keep), await whereStillFound(pages, written)];
        const note = notes.filter(Boolean).join("\n") || undefined;
        return { created: written.created, path: written.page.path, note };
      },
    }),
    defineBackendTool({
      name: "wiki_ingest_claim",
      description: "认领最早的待处理 Capture，别人就不会同时整理它。",
      parameters: makeSchema({ capture_id: text("可选，认领指定 Capture") }),
      reach: hearsOthers,
      async execute(input) {
        const capture = await (await vault()).queue.claim(input.capture_id);
        if (capture) onClaim(capture.id);
        return capture ?? "当前没有待处理 Capture。";
      },
    }),
    defineBackendTool({
      name: "wiki_ingest_complete",
      description: "仅在 Capture 已完成页面综合、索引更新和校验后，把它归档。",
      parameters: makeSchema({ capture_id: text() }, ["capture_id"]),
      reach: keepsWhatItWrites,
      async execute({ capture_id: id }) {
        await (await vault()).queue.complete(id);
        return `Capture 已完成并归档：${id}`;
      },
    }),
    defineBackendTool({
      name: "wiki_ingest_fail",
      description: "记录 Ingester 失败；未耗尽重试时重新入队，否则隔离到 failed。",
      parameters: makeSchema(
        {
          capture_id: text(),
          error: text(),
          max_attempts: { type: "integer", minimum: 1, maximum: 10 },
        },
        ["capture_id", "error"],
      ),
      reach: keepsWhatItWrites,
      async execute({ capture_id: id, error, max_attempts: maxAttempts = 3 }) {
        return { state: await (await vault()).queue.fail(id, error, maxAttempts) };
      },
    }),
    defineBackendTool({
      name: "wiki_scaffold",
      description: "初始化 Wiki v2 目录、Schema、索引、Capture 队列和默认分类；幂等，不覆盖已有页面。",
      parameters: makeSchema({ categories: texts("可选动态分类列表") }),
      reach: keepsWhatItWrites,
      execute: async (input) => (await wiki()).scaffold(input.categories ?? []),
    }),
    defineBackendTool({
      name: "wiki_rename",
      description:
        "安全重命名 Wiki 页面，同步改写全库精确匹配的 [[Wikilink]]、related、目录索引和日志。禁止手工改文件名。",
      parameters: makeSchema({ title: text(), new_title: text() }, ["title", "new_title"]),
      reach: keepsWhatItWrites,
      async execute(input, _signal, keep) {
        const { changes, ...result } = await (await vault()).renamePage(input.title, input.new_title);
        seen.follow(changes, keep);
        return result;
      },
    }),
    defineBackendTool({
      name: "wiki_archive",
      description: "从知识库去掉一份资料：原件移到可恢复的 .archive/。只删除页面的话，搜索仍会找到原件。",
      parameters: makeSchema({ source_path: text("资料或其页面的相对路径，例如 .raw/inbox/a.md") }, [
        "source_path",
      ]),
      reach: keepsWhatItWrites,
      async execute(input) {
        const wiki = await vault();
        const isNamed = ({ path, type }: WikiPage) => path === input.source_path && isEvidenceCategory(type);
        const [original = input.source_path] = (await wiki.pages()).find(isNamed)?.sources ?? [];
        const archived = await wiki.archiveSource(original);
        const isArchived = (source: string) => `${source}/`.startsWith(`${archived.archivedFrom}/`);
        const pages = (await wiki.pages()).filter(({ sources }) => sources.some(isArchived));
        if (pages.length === 0) return archived;
        const files = pages.map(({ path }) => wiki.layout.absolute(path)).join("、");
        // Whoever wanted last year's prices gone would be told that they are.
        const note = `这些页面中还有它的内容，搜索仍会找到。用户不要它了，就去掉那些内容和这个来源，别无内容的页面则删除文件，再调用 wiki_doctor：${files}`;
        return { ...archived, note };
      },
    }),
    defineBackendTool({
      name: "wiki_status",
      description: "查看 Wiki 页数、分类数及 Capture 队列 queued/processing/failed/archive 状态。",
      parameters: makeSchema({}),
      reach: reachesNothing,
      execute: async () => (await vault()).status(),
    }),
    defineBackendTool({
      name: "wiki_migrate",
      description: "检查并转换旧格式的页面。系统会自动转换，通常无需调用。",
      parameters: makeSchema({
        apply: flag("明确为 true 时执行迁移，否则只预览"),
      }),
      reach: ({ apply }) => ({ keeps: apply }),
      execute: async ({ apply }) => (apply ? (await wiki()).migrate() : (await wiki()).migrationPlan()),
    }),
    defineBackendTool({
      name: "wiki_doctor",
      description:
        "回收超时 processing Capture，并检查 frontmatter、来源、死链、孤立页、索引和失败队列。只报告，不重写正文。",
      parameters: makeSchema({}),
      reach: reachesNothing,
      execute: async () => (await wiki()).doctor(),
    }),
  ];
}

/** The front matter holds the page's own fields, too. */
function withoutRepetition({ frontmatter, ...page }: WikiPage): PageText & Partial<WikiPage> {
  const more = Object.entries(frontmatter).filter(([name]) => !(name in page));
  return more.length > 0 ? { ...page, frontmatter: Object.fromEntries(more) } : page;
}
