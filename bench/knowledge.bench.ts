// Measures a knowledge base of some 4,000 real pages: writing a page, searching, the first search after a start,
// converting older pages.
import {
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import { parse } from "yaml";
import { searchableText, tokenize } from "../host/knowledge/vault/WikiSearchIndex.ts";
import { WikiService } from "../host/knowledge/WikiService.ts";
import { compare } from "./support/compare.ts";
import { realPages, writePages } from "./support/knowledgePages.ts";

const QUERIES = [
  "软件包管理",
  "如何配置网络接口",
  "文件系统 权限",
  "install options",
  "stream error handling",
  "内核 module",
];
const REPEATS = 30;

const folder = mkdtempSync(join(tmpdir(), "tavo-bench-"));
const root = join(folder, "knowledge");
const pages = realPages(4000);
writePages(root, pages, "vault");
/**
 * The list is made before any measurement writes a page, so the baselines go on reading the same
 * files however many pages are added later.
 */
const files = globSync("*/*.md", { cwd: root }).map((path) => join(root, path));
const megabytes = files.reduce((sum, file) => sum + statSync(file).size, 0) / 2 ** 20;
console.log(`  ${files.length} pages, ${megabytes.toFixed(1)} MB`);

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * Returns the longest delay of the event loop during the work, in milliseconds. The wait before
 * the work lets the monitor's timer begin to tick, and the wait after it lets a late tick be
 * recorded. Without them, work that blocks from start to end could go unnoticed.
 */
async function longestHold(work: () => unknown): Promise<number> {
  const holds = monitorEventLoopDelay({ resolution: 1 });
  holds.enable();
  await delay(5);
  await work();
  await delay(5);
  holds.disable();
  return holds.max / 1e6;
}

function readAll(then: (text: string) => unknown = () => {}): void {
  for (const file of files) {
    const text = readFileSync(file, "utf8");
    // Parses only the YAML between the opening line of dashes and the next one. In a page that
    // starts with "---\ntitle: A\n---\n", the slice runs from 4 to 12 and gives "title: A".
    parse(text.slice("---\n".length, text.indexOf("\n---\n")));
    then(text);
  }
}

const openVault = (at = root) => new WikiService(at).vault();
const vault = await openVault();

let written = 0;
await compare({
  name: "a page is written and found, beside reading and parsing all pages",
  product: () =>
    timed(async () => {
      // The counter gives each round a word of its own, so exactly one page has to be found. The
      // query belongs to the timed work: a write counts as done only when a search sees it.
      const word = `quotation${++written}`;
      await vault.writePage({
        title: `报价 ${written}`,
        type: "packages",
        content: word,
        sources: ["conversation"],
      });
      if ((await vault.query(word)).length !== 1) throw new Error("The new page was not found");
    }),
  baseline: () => timed(readAll),
  atMost: 0.25,
  rounds: 9,
});

const database = new DatabaseSync(":memory:");
// The tokens are made by the product's own tokenizer and joined by spaces. The extra token
// characters keep FTS5 from splitting them again at a dot, slash, hyphen, underscore or
// apostrophe.
database.exec(
  `CREATE VIRTUAL TABLE pages USING fts5(tokens, title UNINDEXED, tokenize = "unicode61 tokenchars '_./-'")`,
);
const insert = database.prepare("INSERT INTO pages VALUES (?, ?)");
for (const page of await vault.pages()) insert.run(tokenize(searchableText(page)).join(" "), page.title);
// This is an FTS5 command and not a row. It merges the index into one piece, so that the baseline
// searches it at its fastest.
database.exec("INSERT INTO pages(pages) VALUES ('optimize')");
const select = database.prepare("SELECT title FROM pages WHERE pages MATCH ? ORDER BY rank LIMIT 10");
const askAll = (ask: (query: string) => unknown) =>
  timed(async () => {
    // The queries run one after another, 30 rounds of 6, so the time is that of 180 single
    // searches.
    for (let round = 0; round < REPEATS; round++) for (const query of QUERIES) await ask(query);
  });
await compare({
  name: `${REPEATS * QUERIES.length} queries, beside a look at all files and SQLite's FTS5 over the same tokens`,
  product: () => askAll((query) => vault.query(query)),
  baseline: () =>
    askAll((query) => {
      // The product looks for new and changed files before each search, so that it never tells an old price. This does
      // the same.
      readdirSync(root, { recursive: true });
      for (const file of files) statSync(file);
      // Tokens a and b become "a" OR "b". The quotes make FTS5 take each token as text, even one
      // with a hyphen or a dot, which would otherwise be read as query syntax.
      select.all(`"${tokenize(query).join('" OR "')}"`);
    }),
  atMost: 2,
});

/**
 * Makes a new service each time, because the vault opened above has already answered queries.
 */
const firstQuery = async () => (await openVault()).query("软件包管理");
await compare({
  name: "the first query after a start, beside reading, parsing and tokenising all pages",
  product: () => timed(firstQuery),
  baseline: () => timed(() => readAll(tokenize)),
  atMost: 1.5,
});
await compare({
  name: "the longest that it holds the event loop, beside the same",
  product: () => longestHold(firstQuery),
  baseline: () => timed(() => readAll(tokenize)),
  atMost: 0.1,
  rounds: 3,
});

/** Writes a knowledge base of 300 pages that all cite the same price list of 1.3 MB. */
function writeShop(): string {
  const shop = mkdtempSync(join(folder, "shop-"));
  const source = ".raw/inbox/prices/content.md";
  const rows = Array.from({ length: 40_000 }, (_, row) => `保温杯 TB-${row},双层,${row + 0.85},2026-03-15`);
  mkdirSync(join(shop, ".raw/inbox/prices"), { recursive: true });
  writeFileSync(join(shop, source), `# prices\n\n> Original: prices.csv\n\n${rows.join("\n")}\n`);
  const products = Array.from({ length: 300 }, (_, product) => {
    // The prices differ between products and rows: row 3 of product 2 costs 203.85 and has a
    // minimum of 483.
    const prices = Array.from(
      { length: 30 },
      (_, row) => `- TB-${row}：${product * 100 + row + 0.85} 美元，最少 48${row} 只`,
    );
    return { type: "产品", title: `产品 ${product}`, content: prices.join("\n"), sources: [source] };
  });
  writePages(shop, products, "vault");
  return shop;
}
const shop = writeShop();
await compare({
  name: "the health check again, beside the first time with 300 pages that cite one price list",
  async product() {
    const pages = await new WikiService(shop).compatibility();
    // The first check is not timed. The second one uses the same service object, so it can profit
    // from what the first has left there, while the baseline times the first check of a new
    // object.
    await pages.lint();
    return timed(() => pages.lint());
  },
  async baseline() {
    const pages = await new WikiService(shop).compatibility();
    return timed(() => pages.lint());
  },
  atMost: 0.1,
});
await compare({
  name: "the longest that the first check holds the event loop, beside 50 ms",
  product: async () => {
    const pages = await new WikiService(shop).compatibility();
    return longestHold(() => pages.lint());
  },
  // A fixed time instead of a measured one, so the limit of 1 stands for 50 ms on any machine.
  baseline: async () => 50,
  atMost: 1,
  rounds: 3,
});

/** Times the conversion of `count` older pages. Any `count` has the same mix of long and short pages. */
function convert(count: number): Promise<number> {
  // Each call converts a folder of its own, since converted pages could not be converted again.
  // Writing the pages happens before the clock starts.
  const older = mkdtempSync(join(folder, "older-"));
  // For 2,000 pages this takes places 0 and 1 of every four, for 1,000 only place 0. It works for
  // whole thousands up to 4,000.
  const chosen = pages.filter((_, place) => place % 4 < count / 1000);
  writePages(older, chosen, "older");
  return timed(async () => {
    const { migratedPages } = await new WikiService(older).ensureReady();
    // Without this check, a conversion that skipped pages would look fast.
    if (migratedPages.length !== chosen.length) throw new Error("Not every page was converted");
  });
}
await compare({
  name: "converting 2,000 older pages, beside 1,000",
  product: () => convert(2000),
  baseline: () => convert(1000),
  atMost: 2.5,
  rounds: 1,
});

// The shop and the older pages were made inside this folder, so they go with it.
rmSync(folder, { recursive: true, force: true });
