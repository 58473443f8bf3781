import { isAbsolute } from "node:path";
import { flag, makeSchema, raw, text, texts } from "../../../runtime/loop/inputSchema.ts";
import { reachesNothing } from "../../../runtime/loop/Reach.ts";
import { pathParameter } from "../../../runtime/tools/paths.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { CAPTURE_ACTIONS, CAPTURE_KINDS, PAGE_STATUSES } from "../../../shared/knowledge/wiki.ts";
import { type BackendToolSpec, defineBackendTool } from "../../agent/tools/BackendToolSpec.ts";
import type { WikiService } from "../WikiService.ts";
import type { SeenPages } from "./SeenPages.ts";
import { boundedInteger, MAX_RESULTS_PARAMETER, OFFSET_PARAMETER } from "./toolParameters.ts";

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
      description: "使用 BM25 搜索持久 Wiki，返回摘要、正文片段、入链和出链。回答长期知识问题时先调用。",
      parameters: makeSchema({ query: text("问题或检索关键词"), max_results: MAX_RESULTS_PARAMETER }, [
        "query",
      ]),
      reach: reachesNothing,
      async execute({ query, max_results: limit }) {
        const hits = await (await vault()).query(query, boundedInteger(limit, "max_results", 10, 50));
        return hits.length > 0 ? hits : `Wiki 中没有找到与「${query}」相关的页面。`;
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
      reach: reachesNothing,
      async execute({ path, offset = 0 }, _signal, keep) {
        const page = await (await vault()).read(path).catch(async (error) => {
          // The search also finds texts that are no valid pages, so the model must be able to read them.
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
      reach: ({ title, evidence, attachments = [] }) => ({ reads: [evidence, ...attachments], keeps: title }),
      async execute({ capture_kind: captureKind, evidence, ...input }) {
        if (captureKind !== "chat-only" && !isAbsolute(evidence)) {
          throw new Error("文件型 Capture 的 evidence 必须是绝对路径");
        }
        return (await vault()).queue.enqueue({
          title: input.title,
          body: input.body,
          captureKind,
          evidence,
          suggestedAction: input.suggested_action,
          suggestedPages: input.suggested_pages,
          attachments: input.attachments,
        });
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
      reach: ({ path }) => ({ reads: [path], keeps: path }),
      execute: async ({ path, category }, signal) => (await wiki()).import(path, category, signal),
    }),
    defineBackendTool({
      name: "wiki_write",
      description:
        "创建或更新一篇结构化 Wiki 页面，自动维护 frontmatter、根索引、目录索引和日志。主要供 Ingester 使用。",
      parameters: makeSchema(
        {
          title: text("全库唯一页面标题，同时作为文件名"),
          type: text("动态分类目录，例如 concepts、entities、domains"),
          content: text("Markdown 正文；没有 H1 时系统自动添加"),
          summary: text("不超过 200 字符的索引摘要"),
          status: {
            type: "string",
            enum: PAGE_STATUSES,
            description: "seed、developing、mature 或 evergreen",
          },
          tags: texts(),
          sources: raw(texts(".raw/ 路径、URL 或 conversation")),
          related: texts("相关页面标题或 Wiki 路径"),
          extra_frontmatter: raw({
            type: "object",
            additionalProperties: true,
            description: "模式特有的扁平元数据",
          }),
        },
        ["title", "type", "content", "sources"],
      ),
      reach: ({ title }) => ({ keeps: title }),
      async execute({ sources, extra_frontmatter: extra, ...input }, _signal, keep) {
        const page = {
          ...input,
          sources: [sources ?? []].flat().map(String).filter(Boolean),
          extraFrontmatter: isRecord(extra) ? extra : undefined,
        };
        const written = await (await vault()).writePage(page, { checkReplaced: seen.check });
        seen.add(written.page, keep);
        return written;
      },
    }),
    defineBackendTool({
      name: "wiki_ingest_claim",
      description: "Ingester 原子认领最早的待处理 Capture。没有任务时返回空。",
      parameters: makeSchema({ capture_id: text("可选，认领指定 Capture") }),
      reach: ({ capture_id: id = "" }) => ({ keeps: id }),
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
      reach: ({ capture_id: id }) => ({ keeps: id }),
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
          max_attempts: raw({ type: "integer", minimum: 1, maximum: 10 }),
        },
        ["capture_id", "error"],
      ),
      reach: ({ capture_id: id }) => ({ keeps: `failure of ${id}` }),
      async execute({ capture_id: id, error, max_attempts: most }) {
        const maxAttempts = boundedInteger(most, "max_attempts", 3, 10);
        return { state: await (await vault()).queue.fail(id, error, maxAttempts) };
      },
    }),
    defineBackendTool({
      name: "wiki_scaffold",
      description: "初始化 Wiki v2 目录、Schema、索引、Capture 队列和默认分类；幂等，不覆盖已有页面。",
      parameters: makeSchema({ categories: texts("可选动态分类列表") }),
      reach: () => ({ keeps: "" }),
      execute: async (input) => (await wiki()).scaffold(input.categories ?? []),
    }),
    defineBackendTool({
      name: "wiki_rename",
      description:
        "安全重命名 Wiki 页面，同步改写全库精确匹配的 [[Wikilink]]、related、目录索引和日志。禁止手工改文件名。",
      parameters: makeSchema({ title: text(), new_title: text() }, ["title", "new_title"]),
      reach: ({ title }) => ({ keeps: title }),
      execute: async (input) => (await vault()).renamePage(input.title, input.new_title),
    }),
    defineBackendTool({
      name: "wiki_archive",
      description: "把冷原始资料从 .raw/ 移到可恢复的 .archive/，并删除对应 Manifest 项；不会删除知识页面。",
      parameters: makeSchema({ source_path: text("Vault 相对路径，例如 .raw/inbox/source.md") }, [
        "source_path",
      ]),
      reach: ({ source_path: path }) => ({ keeps: path }),
      execute: async (input) => (await vault()).archiveSource(input.source_path),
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
      description: "兼容诊断接口：检查旧根目录页面格式。通常无需调用，系统首次访问会自动原地兼容。",
      parameters: makeSchema({
        apply: raw(flag("明确为 true 时执行迁移，否则只预览")),
      }),
      reach: ({ apply }) => (apply === true ? { keeps: "" } : {}),
      execute: async ({ apply }) =>
        apply === true ? (await wiki()).migrate() : (await wiki()).migrationPlan(),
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
