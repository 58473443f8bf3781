import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import * as api from "../../shared/api/knowledge.ts";
import { TestHost } from "../support/TestHost.ts";
import { Folder } from "./knowledgeFiles.ts";

let host: TestHost;
let root: Folder;

beforeEach(async () => {
  host = await TestHost.start();
  root = new Folder(join(host.home, ".tavo", "knowledge"));
});
afterEach(() => host.dispose());

test("a crash amid writes and imports loses nothing that was acknowledged", async () => {
  const written = new Map<string, string>();
  const imported: string[] = [];
  let count = 0;
  for (const writesBeforeCrash of [2, 5, 9]) {
    const enough = Promise.withResolvers<void>();
    const goal = written.size + writesBeforeCrash;
    const write = async () => {
      const content = `# Page\n\n${`第 ${++count} 页。`.repeat(3000)}\n`;
      const answer = await host.call(api.createKnowledgeDocument, { path: `notes/Page ${count}`, content });
      if (!answer.success) return enough.reject(new Error(answer.error.message));
      if (written.set(answer.data.path, content).size >= goal) enough.resolve();
    };
    const importAndProcess = async () => {
      const files = [{ filename: "offer.txt", base64: btoa(`Offer ${++count}`) }];
      const answer = await host.call(api.importKnowledgeFiles, { files });
      const paths = answer.success ? answer.data.imported.map(({ path }) => path) : [];
      imported.push(...paths);
      await host.call(api.markKnowledgeProcessed, { paths });
    };
    // Each goes on until the host is gone.
    const workers = Promise.allSettled(
      [write, write, importAndProcess, importAndProcess].map(async (work) => {
        for (;;) await work();
      }),
    );
    await enough.promise;
    await host.kill();
    await workers;
    host = await TestHost.start({ home: host.home });

    const doctor = await host.call(api.runWikiDoctor, {});
    expect(doctor.success && doctor.data.issues.filter(({ check }) => check !== "orphan")).toEqual([]);
    for (const [path, content] of written) expect(root.read(path).endsWith(`---\n\n${content}`)).toBe(true);
    const captures = root.texts(/^\.wiki-pending\/.*\.md$/);
    const names = Object.keys(captures).map((path) => path.split("/").at(-1));
    expect(new Set(names).size).toBe(names.length);
    const allCaptures = Object.values(captures).join().replaceAll("\\", "/");
    expect(imported.filter((path) => !allCaptures.includes(path))).toEqual([]);
  }
});

test.runIf(process.platform === "linux")("a knowledge base on a full disk can still be read", async () => {
  await host.call(api.createKnowledgeDocument, { path: "notes/Hamburg", content: "# Hamburg\n\nOffer 3.85" });
  await host.quit();
  host = await TestHost.start({ home: host.home });
  // From now on every write fails, as on a full disk.
  execFileSync("prlimit", [`--pid=${host.pid}`, "--fsize=0:unlimited"]);
  const path = "notes/Hamburg.md";
  expect(await host.call(api.searchKnowledge, { query: "Offer" })).toMatchObject({ data: [{ path }] });
  expect(await host.call(api.readKnowledgeDocument, { path })).toMatchObject({ data: { title: "Hamburg" } });
  execFileSync("prlimit", [`--pid=${host.pid}`, "--fsize=unlimited:unlimited"]);
});

test("an older knowledge base is converted without loss, and only once", async () => {
  const older = {
    ".raw/inbox/quote.docx": "PK",
    ".raw/inbox/fair.md": "# Fair\n\n> Source: 用户提供的正文\n\n86 enquiries\n",
    "inbox/quote.md":
      "---\nkind: source\nraw_path: .raw/inbox/quote.docx\n---\n# quote\n\n> 来源：[quote.docx](../.raw/inbox/quote.docx)\n\n首批订单\n",
    "客户/a.md": "# 汉堡\n\n> 来源：[报价](../inbox/quote.md)\n\n第一篇",
    "客户/b.md": "# 汉堡\n\n第二篇",
    "客户/里昂.md": "---\nauthor: Li\n---\n# 里昂\n\n原地不动",
    "客户/broken.md": "---\ntitle: [\n---\n# Broken",
  };
  root.write({ ...older, ".pending.json": '["inbox/quote.md", ".raw/inbox/fair.md"]' });

  expect(await host.call(api.runWikiDoctor, {})).toMatchObject({
    data: {
      pagesScanned: 4,
      queue: { queued: 2 },
      migration: { complete: false, skippedPages: [{ path: "客户/broken.md" }] },
    },
  });
  const converted = root.texts(/^(?!(index|log)\.md$|.*_index\.md$)/);
  for (const [path, text] of Object.entries(older)) {
    expect(converted[`.legacy-pages/${path}`] ?? converted[path], path).toBe(text);
  }
  expect(Object.values(root.texts(/^\.wiki-pending/)).join()).toMatch(/evidence: .*sources[\\/]quote\.md/);

  for (const [query, path] of [
    ["第二篇", "客户/汉堡 (b).md"],
    ["Broken", "客户/broken.md"],
  ] as const) {
    expect(await host.call(api.searchKnowledge, { query })).toMatchObject({ data: [{ path }] });
  }

  await host.quit();
  host = await TestHost.start({ home: host.home });
  expect(await host.call(api.readWikiStatus, {})).toMatchObject({ data: { pages: 4, queue: { queued: 2 } } });
  expect(root.texts(/^(?!(index|log)\.md$|.*_index\.md$)/)).toEqual(converted);
});
