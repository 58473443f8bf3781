import { symlinkSync } from "node:fs";
import { join } from "node:path";
import iconv from "iconv-lite";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { WikiImportResult } from "../../host/knowledge/intake/WikiEvidenceImporter.ts";
import * as api from "../../shared/api/knowledge.ts";
import type { WikiCapture } from "../../shared/knowledge/wiki.ts";
import { call, ScriptsByTask } from "../subagents/support/ScriptsByTask.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost } from "../support/TestHost.ts";
import { playCalls, resultsOf, type ToolCall, turnOf } from "../tools/support/toolCalls.ts";
import { Folder, handWrittenPage, sample, zipBomb } from "./knowledgeFiles.ts";

let host: TestHost;
let model: ModelServer;
let root: Folder;

beforeAll(async () => {
  [host, model] = await Promise.all([TestHost.start(), ModelServer.start()]);
  root = new Folder(join(host.home, ".tavo", "knowledge"));
});
afterAll(() => Promise.all([host.dispose(), model.stop()]));

async function callTools(...calls: ToolCall[]): Promise<string[]> {
  return (await turnOf(new ChatClient(host, model), model, ...calls)).map(({ text }) => text);
}

async function callTool<Result>(...call: ToolCall): Promise<Result> {
  return JSON.parse((await callTools(call))[0] ?? "");
}

test("real documents become evidence, and the agent works one into a page", async () => {
  const good = ["quote.docx", "quote.rtf", "prices.xlsx", "talk.pptx", "fontNotEmbedded.pdf"];
  const folder = Folder.temporary({
    ...Object.fromEntries([...good, "scan.pdf", "prices.xls"].map((name) => [name, sample(name)])),
    "below/备忘.txt": iconv.encode("样品费 260 元，下单后退还。", "gbk"),
    "torn.docx": sample("quote.docx").subarray(0, 2000),
    "bomb.docx": await zipBomb("word/document.xml"),
  });
  const { imported, failed } = await callTool<WikiImportResult>("wiki_import", { path: folder.path });
  expect(imported.map(({ evidence }) => root.read(evidence))).toEqual(
    [
      "样品费 260 元，下单后退还。",
      "装箱单：共 480 箱，毛重 7,920 公斤。",
      "保温杯,,3.85,2026-03-15",
      "首批订单数量为 12,000 只",
      "首批订单数量为 12,000 只",
      "收到询盘 86 个",
    ].map((text) => expect.stringContaining(text)),
  );
  expect(failed).toMatchObject([
    { source: folder.at("bomb.docx"), message: "没有从 bomb.docx 中读取到文字" },
    { source: folder.at("prices.xls") },
    { source: folder.at("scan.pdf"), message: "这个 PDF 没有可读取的文字，可能是扫描件" },
    { source: folder.at("torn.docx") },
  ]);
  const again = await callTool<WikiImportResult>("wiki_import", { path: folder.path });
  expect([again.imported.length, again.duplicates.length, root.files(".raw").length]).toEqual([0, 6, 12]);

  const { captureId, evidence } = imported[3] as WikiImportResult["imported"][number];
  const content = "首批订单 12,000 只，离岸单价 3.85 美元，交期 45 天。";
  const [claimed, , completed, found] = await callTools(
    ["wiki_ingest_claim", { capture_id: captureId }],
    ["wiki_write", { title: "汉堡的首单", type: "客户", content, sources: [evidence, "conversation"] }],
    ["wiki_ingest_complete", { capture_id: captureId }],
    ["wiki_query", { query: "单价" }],
  );
  expect(JSON.parse(claimed ?? "")).toMatchObject({ title: "Import: quote", evidence: root.at(evidence) });
  expect(completed).toBe(`Capture 已完成并归档：${captureId}`);
  expect(JSON.parse(found ?? "")).toMatchObject([{ path: "客户/汉堡的首单.md" }]);
  expect(await host.call(api.lintKnowledge, {})).toMatchObject({
    data: {
      evidence: { suspectCount: 1, errorCount: 0, unverifiableSourceCount: 1 },
      pendingPaths: { length: 5 },
    },
  });
});

test("three runs that claim at once never share a capture", async () => {
  const finding = { body: "B", captureKind: "chat-only", evidence: "conversation" };
  for (const title of "abcdef") await host.call(api.postWikiCapture, { ...finding, title });
  // None of them is answered before all three have asked, and none ends before all have claimed.
  const [allAsked, allClaimed] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let [asked, claimed] = [0, 0];
  model.otherwise = ({ body }) => {
    if (JSON.stringify(body.messages).includes('"role":"tool"')) {
      if (++claimed === 3) allClaimed.resolve();
      return [allClaimed.promise, "Done."];
    }
    if (++asked === 3) allAsked.resolve();
    const claim = { toolCall: "wiki_ingest_claim", arguments: {} };
    return [allAsked.promise, claim, claim];
  };
  const runs = await Promise.all([1, 2, 3].map(() => new ChatClient(host, model).say("Work")));
  await Promise.all(runs.map((run) => run.end()));
  model.otherwise = undefined;
  const ids = runs.flatMap(resultsOf).map(({ text }) => (JSON.parse(text) as WikiCapture).id);
  expect(new Set(ids).size).toBe(6);

  // They have finished none, so all wait again.
  await expect.poll(() => root.files(".wiki-pending/processing")).toEqual([]);
});

test("what a subagent had in hand when it ended waits again", async () => {
  await host.call(api.postWikiCapture, {
    title: "Terms",
    body: "T/T",
    captureKind: "chat-only",
    evidence: "conversation",
  });
  const scripts = new ScriptsByTask(model);
  scripts.on("Delegate", call("subagent", { agent: "worker", task: "Work it in" }), ["Done."]);
  scripts.on("Work it in", call("wiki_ingest_claim", {}), ([claimed = ""]) => [claimed.slice(0, 20)]);
  const run = await new ChatClient(host, model).say("Delegate");
  await run.end();
  model.otherwise = undefined;
  expect(scripts.seenBy("Work it in").results[0]).toContain("claimedAt");
  await expect.poll(() => root.files(".wiki-pending/processing")).toEqual([]);
});

test("the agent may write a page that it has read for an earlier message", async () => {
  root.write({ "客户/Kiel.md": handWrittenPage("Kiel", "客户", "L/C, FSC") });
  const chat = new ChatClient(host, model);
  const note = async (by: ChatClient, content: string) => {
    const page = { title: "Kiel", type: "客户", content, sources: ["conversation"] };
    playCalls(model, ["wiki_write", page]);
    const run = await by.say(`Note in the knowledge base that Kiel has ${content}`);
    await run.end();
    return resultsOf(run)[0]?.text;
  };
  await turnOf(chat, model, ["knowledge_get", { path: "客户/Kiel.md" }]);
  expect(await note(chat, "T/T, FSC")).toContain("客户/Kiel.md");
  expect(await note(new ChatClient(host, model), "O/A")).toContain("已有你还没读过的内容");
  expect(root.read("客户/Kiel.md")).toContain("T/T, FSC");
});

test("fifty writes at once all succeed, and index and log name each", async () => {
  const titles = Array.from({ length: 50 }, (_, number) => `Offer-${number}`);
  const answers = await Promise.all(
    titles.map((title) => host.call(api.createKnowledgeDocument, { path: `offers/${title}` })),
  );
  expect(answers.filter(({ success }) => !success)).toEqual([]);
  const [index, log] = [root.read("offers/_index.md"), root.read("log.md")];
  expect(titles.filter((title) => !index.includes(`(${title}.md)`) || !log.includes(`[[${title}]]`))).toEqual(
    [],
  );
  expect(root.read("index.md")).toContain("## offers（50）");
});

test("what another program writes is listed and found", async () => {
  const listedTitles = async () => JSON.stringify(await host.call(api.listKnowledge, {}));
  root.write({ "own/Freight.md": handWrittenPage("Freight", "own", "海运") });
  expect(await listedTitles()).toContain('"title":"Freight"');
  expect(await host.call(api.searchKnowledge, { query: "海运" })).toMatchObject({
    data: [{ title: "Freight" }],
  });
  root.write({ "own/Freight.md": handWrittenPage("Freight", "own", "空运") });
  expect(await host.call(api.queryWiki, { query: "空运" })).toMatchObject({ data: [{ title: "Freight" }] });
  expect(await host.call(api.queryWiki, { query: "海运" })).toMatchObject({ data: [] });
});

test("a note from an older editor is found and shown in its own words", async () => {
  const text = "# 汉堡的运费\n\n每箱三百欧元";
  // What lies there at the first use is converted into pages.
  await host.call(api.listKnowledge, {});
  root.write({ "own/gbk.md": iconv.encode(text, "gb18030"), "own/utf16.md": iconv.encode(text, "utf-16") });
  await host.call(api.listKnowledge, {});
  const found = await host.call(api.searchKnowledge, { query: "每箱三百欧元" });
  const paths = found.success ? found.data.map(({ path }) => path) : [];
  expect(paths.sort()).toEqual(["own/gbk.md", "own/utf16.md"]);
  for (const path of paths) {
    expect(await host.call(api.readKnowledgeDocument, { path })).toMatchObject({ data: { content: text } });
  }
});

test("a document is created, saved, previewed and deleted", async () => {
  const path = "notes/Plan.md";
  await host.call(api.createKnowledgeDocument, { path: "notes/Plan", content: "> 来源：https://a.com" });
  await host.call(api.saveKnowledgeDocument, { path, content: `x${"长".repeat(200_000)}` });
  expect(await host.call(api.readWikiPage, { path: "Plan" })).toMatchObject({
    data: { sources: ["https://a.com"] },
  });
  expect(await host.call(api.readKnowledgeDocument, { path })).toMatchObject({
    data: {
      title: "Plan",
      truncated: true,
      content: expect.stringMatching(/长\n\n> 预览已截断：文件共 \d+ 字节/),
    },
  });
  expect(await host.call(api.deleteKnowledgeDocuments, { paths: ["Index.md", path] })).toMatchObject({
    data: { deleted: 1, failed: [{ path: "Index.md", message: "系统 Wiki 页面不能删除" }] },
  });
});

test("a category is one folder, whatever letter case names it", async () => {
  const page = { title: "Lyon", content: "法国", sources: ["conversation"] };
  await host.call(api.createKnowledgeCategory, { path: "Buyers" });
  await callTools(
    ["wiki_write", { ...page, type: "buyers" }],
    ["wiki_write", { ...page, type: "BUYERS", content: "法国里昂" }],
    ["knowledge_upsert", { path: "buyers/Hamburg", content: "# Hamburg\n\n> 来源：对话\n\n[[Lyon]]" }],
  );
  expect(root.files().filter((path) => /^buyers/i.test(path))).toEqual([
    "Buyers/Hamburg.md",
    "Buyers/Lyon.md",
    "Buyers/_index.md",
  ]);
  expect(await host.call(api.readWikiPage, { path: "Lyon" })).toMatchObject({
    data: { type: "Buyers", summary: "法国里昂" },
  });
  const doctor = await host.call(api.runWikiDoctor, {});
  expect(doctor.success && doctor.data.issues.filter((issue) => /^buyers/i.test(issue.page))).toEqual([]);
});

test("tools say what is wrong with their input", async () => {
  const capture = { title: "T", body: "B", capture_kind: "raw-direct", evidence: "a.md" };
  expect(
    await callTools(
      ["wiki_query", { query: "x", max_results: 2.5 }],
      ["wiki_query", { query: "没有这个词", max_results: "7" }],
      ["wiki_capture", capture],
      ["wiki_write", { title: "T", type: "notes", content: "C", status: "final" }],
      ["wiki_ingest_claim", { capture_id: "capture-none" }],
    ),
  ).toEqual([
    "Error: max_results 必须是 1 到 50 之间的整数",
    "Wiki 中没有找到与「没有这个词」相关的页面。",
    "Error: 文件型 Capture 的 evidence 必须是绝对路径",
    'Wrong arguments: "status" must be one of: seed, developing, mature, evergreen',
    "当前没有待处理 Capture。",
  ]);
});

test("no route and no tool reaches outside the root, into an internal folder, or to a key", async () => {
  const secret = handWrittenPage("Secret", "notes", "TOP-SECRET");
  const home = new Folder(host.home).write({
    ".tavo/outside.md": secret,
    ".ssh/id": "TOP-SECRET",
    "offer.txt": "Offer",
  });
  root.write({ ".raw/kept.md": secret, ".archive/kept.md": secret });
  const linked = Folder.temporary();
  symlinkSync(home.at(".ssh/id"), linked.at("key.txt"));
  await host.call(api.createKnowledgeDocument, { path: "notes/Victim" });
  await callTools(["knowledge_lint", {}]);
  const files = () => new Folder(home.at(".tavo")).texts(/^(outside|knowledge\/(?!(index|log)\.md$))/);
  const before = files();

  const paths = [
    "../outside.md",
    "notes/../../outside.md",
    "..\\outside.md",
    "notes/../.archive/kept.md",
    ".archive/kept.md",
  ];
  const names = ["..", "../x", ".raw", "a/../../x", "WIKI", "a\\b", "Sources"];
  const file = { filename: "a.txt", base64: btoa("Text") };
  const answers = await Promise.all([
    ...[...paths, "notes/../.raw/kept.md", "notes/../.manifest.json"].flatMap((path) => [
      host.call(api.readKnowledgeDocument, { path }),
      host.call(api.readWikiPage, { path }),
      host.call(api.createKnowledgeDocument, { path }),
      host.call(api.saveKnowledgeDocument, { path, content: "x" }),
    ]),
    ...names.flatMap((name) => [
      host.call(api.createKnowledgeCategory, { path: name }),
      host.call(api.scaffoldWiki, { categories: [name] }),
    ]),
  ]);
  expect(answers.filter(({ success }) => success)).toEqual([]);
  const deleted = await host.call(api.deleteKnowledgeDocuments, {
    paths: [...paths, "notes/../.raw/kept.md"],
  });
  expect(deleted).toMatchObject({ data: { deleted: 0 } });
  const imported = await host.call(api.importKnowledgeFiles, { category: "../notes", files: [file] });
  expect(imported).toMatchObject({ data: { imported: [], failed: [{ message: "导入分类包含非法字符" }] } });

  const page = { title: "T", type: "notes", content: "# x", sources: ["conversation"] };
  const results = await callTools(
    ...paths.flatMap((path): ToolCall[] => [
      ["wiki_read", { path }],
      ["knowledge_get", { path }],
      ["knowledge_upsert", { path, content: "# x" }],
    ]),
    ...names.map((type): ToolCall => ["wiki_write", { ...page, type }]),
    ...["../../x", ".wiki-pending/queued"].flatMap((name): ToolCall[] => [
      ["wiki_write", { ...page, title: name }],
      ["wiki_rename", { title: "Victim", new_title: name }],
      ["knowledge_ingest", { title: "T", content: "C", category: name }],
      ["knowledge_ingest", { path: home.at("offer.txt"), category: name }],
    ]),
    ["knowledge_upsert", { path: ".RAW/new.md", content: "# x" }],
    ["knowledge_upsert", { path: "LOG.md", content: "# x" }],
    ["wiki_archive", { source_path: ".raw/../notes/Victim.md" }],
    ["wiki_archive", { source_path: ".raw/" }],
    ["wiki_ingest_complete", { capture_id: "../../notes/Victim" }],
    ["wiki_import", { path: linked.path }],
    ["knowledge_ingest", { path: linked.path }],
  );
  expect(results.filter((text) => !text.startsWith("Error: "))).toEqual([]);
  expect(files()).toEqual(before);
});
