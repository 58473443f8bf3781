import { expect, test } from "vitest";
import { Folder, sample } from "../../../e2e/knowledge/knowledgeFiles.ts";
import { createKnowledgeServices } from "../createKnowledgeServices.ts";
import { createKnowledgeTools } from "../tools/knowledgeTools.ts";

function repositoryWith(files: Record<string, string> = {}) {
  const root = Folder.temporary(files);
  const { wiki, knowledge } = createKnowledgeServices(root.path);
  const tools = createKnowledgeTools(async () => knowledge);
  const call = (tool: string, input: Record<string, unknown> = {}) =>
    tools.find(({ name }) => name === `knowledge_${tool}`)?.execute(input, new AbortController().signal);
  return { root, wiki, call, ...knowledge };
}

test("documents become source pages, once, and are closed out", async () => {
  const { call, root } = repositoryWith();
  const folder = Folder.temporary({
    "报告(终稿).docx": sample("quote.docx"),
    "报告 终稿.txt": "另一份报告",
    "scan.pdf": sample("scan.pdf"),
  });
  expect(await call("ingest", { path: folder.path, category: "/报价/" })).toMatch(
    /^已入库 2 份资料（扫描 3 个文件，重复跳过 0 个）：\n- 报价\/报告-终稿.md\n- 报价\/报告-终稿-1.md\n未能入库：scan.pdf（这个 PDF/,
  );
  expect(root.files(".raw")).toEqual([".raw/报价/报告-终稿.docx", ".raw/报价/报告-终稿.txt"]);
  expect(await call("ingest", { path: folder.at("报告(终稿).docx") })).toContain("重复跳过：报告(终稿).docx");
  await expect(call("upsert", { path: "报价/报告-终稿", content: "# x" })).rejects.toThrow("不能直接修改");

  const { pendingPaths } = (await call("pending")) as { pendingPaths: string[] };
  await expect(call("mark_processed", { paths: pendingPaths, disposition: "done" })).rejects.toThrow(
    "disposition 必须是 new、update、disputed 或 no-material",
  );
  await call("mark_processed", {
    paths: pendingPaths.map((path) => `knowledge/${path}`),
    disposition: "new",
  });
  expect(await call("pending")).toBe("当前没有待整理的知识来源。");
});

test("a text is the same under another title, and another when only its code differs", async () => {
  const { call } = repositoryWith();
  const ingest = (title: string, code: string, published_at: string) =>
    call("ingest", { title, published_at, content: `Run this:\n\n\`\`\`\n${code}\n\`\`\`` });
  expect(await ingest("Set Up", "one", "2024-05-01")).toContain(
    "已保存原始资料：.raw/inbox/2024-05-01-set-up.md",
  );
  expect(await ingest("Other", "one", "")).toContain("已经入库：.raw/inbox/2024-05-01-set-up.md");
  expect(await ingest("Set Up", "two", "2024/05/01")).toContain("已保存原始资料：.raw/inbox/set-up.md");
});

test("a page of the wiki that is saved here stays in the wiki", async () => {
  const { call, wiki } = repositoryWith();
  const vault = await wiki.vault();
  const { page } = await vault.writePage({
    title: "Plan",
    type: "notes",
    content: "Old",
    sources: ["conversation"],
  });
  await expect.poll(() => new Date().toISOString()).not.toBe(page.updated);
  expect(await call("upsert", { path: "notes/Plan.md", content: "# Plan\n\n新的计划" })).toBe(
    "已更新知识页面：notes/Plan.md",
  );
  expect(await vault.query("计划")).toMatchObject([{ title: "Plan" }]);
  expect((await vault.read("Plan")).updated > page.updated).toBe(true);
});

test("what is created here after the conversion belongs to the wiki", async () => {
  const { call, wiki, root } = repositoryWith();
  const vault = await wiki.vault();
  root.write({ "客户/plain.md": "# Plain" });
  await call("upsert", { path: "客户/plain", content: "# Plain\n\n[[hamburg]]" });
  const documents = Folder.temporary({ "offer.txt": "数量 480" });
  await call("ingest", { path: documents.path });
  await call("upsert", { path: "客户/hamburg", content: "# 汉堡\n\n> 来源：https://a.com\n\n三成定金" });
  expect(await vault.query("定金")).toMatchObject([{ title: "hamburg", type: "客户" }]);
  expect((await vault.read("hamburg")).sources).toEqual(["https://a.com"]);
  expect((await vault.lint()).issues).toEqual([]);
});

test("the wiki's pages are judged by its own way of citing, linking and listing", async () => {
  const { call, wiki, root } = repositoryWith();
  const offer = Folder.temporary({ "offer.txt": "数量 480" });
  const { imported } = await wiki.import(offer.path);
  const vault = await wiki.vault();
  const sources = imported.map(({ evidence }) => evidence);
  for (const title of ["Offer, A", "b", "c", "d", "e", "f"]) {
    await vault.writePage({ title, type: "notes", content: "数量 480，见 [[Offer, A]] [[b]]", sources });
  }
  expect(await call("check_evidence")).toMatch(/^已核对 6 篇页面/);
  expect(await call("lint")).toMatchObject({
    pageCount: 6,
    orphanPages: [],
    pagesWithoutSources: [],
    indexIssues: [],
  });
  expect(await call("search", { query: "Offer", max_results: 1 })).toMatchObject([
    { path: "notes/Offer, A.md", sources, snippet: expect.stringMatching(/^# Offer, A 数量 480/) },
  ]);
  await expect(call("upsert", { path: "notes/_index.md", content: "# x" })).rejects.toThrow("不能直接修改");
  expect(root.read("notes/_index.md")).toContain("[b](b.md)");
});

test("the search gives points for title, summary, path and text", async () => {
  const { call, search } = repositoryWith({
    "a/1.md": "# 外贸客户",
    "a/2.md": `# 其他\n\n- ${"无".repeat(200)}外贸客户${"无".repeat(6000)}`,
    "a/3.md": "# 别的\n\n- 客户",
  });
  expect(await call("search", { query: "外贸客户" })).toMatchObject([
    { path: "a/1.md", score: 30 + 5 * (8 + 2) },
    { path: "a/2.md", score: 12 + 5 * 2, snippet: expect.stringMatching(/^…无{80}外贸客户无+…$/) },
  ]);
  expect(await search.relevant("外贸客户", 300)).toMatch(
    /^### 外贸客户\n路径：a\/1.md\n# 外贸客户\n\n### 其他\n.*…$/s,
  );
  await call("upsert", { path: "a/4", content: "# 新客户名单" });
  expect(await call("search", { query: "名单" })).toMatchObject([{ path: "a/4.md" }]);
});

test("the lint sees links, sources and what was changed by hand", async () => {
  const { call, root, health } = repositoryWith({
    ".raw/offer.md": "数量 480",
    "a/one.md":
      "# One\n\n> 来源：[报价](../.raw/offer.md)\n\n480 [2](../b/two%20x.md#top) [w](https://a.com/x.md)",
    "b/two x.md": "# Two\n\n> 来源：https://a.com；对话\n\n[1](/a/one.md) [gone](gone.md)",
  });
  expect(await call("lint")).toMatchObject({
    linkCount: 2,
    orphanPages: [],
    brokenLinks: [{ page: "b/two x.md", target: "gone.md" }],
    indexIssues: [],
  });
  expect((await health.buildGraph()).links).toEqual([{ source: "a/one.md", target: "b/two x.md" }]);
  expect(await call("check_evidence")).toMatch(/^已核对 2 篇页面.*另有 2 条来源/);

  root.write({ ".raw/offer.md": "数量 4800", "three.md": "# Three" });
  expect(await call("lint")).toMatchObject({
    orphanPages: ["three.md"],
    pagesWithoutSources: ["three.md"],
    indexIssues: ["目录缺少页面：three.md"],
    evidence: { suspectCount: 1, errorCount: 1 },
  });
});

test("contents and listing follow the pages", async () => {
  const { repository, root } = repositoryWith({
    "log.md": "## [2025-01-02] import\n\n- a.md, b/c.md\n## [2025-03-04] ingest\n\n- Raw: x, a.md\n",
    "a.md": "# A\n\nToo short.\n\nA long line without a mark\n\n**这是**一句[完整](x)的、足够长的话。",
    "b/c.md": "---\nsources: [x, y]\n---\n# C",
    "b/d.md": "# D",
  });
  await repository.createCategory("empty");
  await expect(repository.deleteDocuments(["b/d", "index.md", "a.md"])).rejects.toThrow("系统文档不能删除");
  await repository.refreshAfterExternalMutation("moved", "elsewhere");
  expect(root.read("index.md").split("\n").filter(Boolean)).toEqual([
    "# 知识库目录",
    "## 未分类",
    "- [A](./a.md) — 这是一句完整的、足够长的话。（更新 2025-01-02 · 待补来源）",
    "## b",
    "- [C](./b/c.md) — 暂无摘要（更新 2025-01-02 · 来源 2）",
  ]);
  expect(await repository.listTree()).toMatchObject({
    rootFiles: [{ name: "index.md" }, { name: "log.md" }, { name: "a.md", title: "A" }],
    tree: [
      { dir: "b", files: [{ title: "C" }] },
      { dir: "empty", files: [] },
    ],
    stats: { pages: 2 },
  });
});
