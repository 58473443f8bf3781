/*
 * Tests how the knowledge pages resolve links, build tree rows, prepare text for the reader, word
 * a repair request and parse colours. The first three tests share one small `listing`, so a page
 * added to it can change what several of them expect. The other two bring their own input.
 */
import { expect, test } from "vitest";
import { pathsByTitle, withWikiLinks } from "../../shared/knowledge/pageLinks.ts";
import type { KnowledgeLintReport, KnowledgeTreeListing } from "../../shared/knowledge/records.ts";
import { stripDuplicateTitle } from "./documents/readerText.ts";
import { treeRows } from "./documents/treeRows.ts";
import { parseCssColor } from "./graph/palette.ts";
import { issueCountOf, repairRequest } from "./health/findings.ts";
import { listedPages, resolveDocumentLink } from "./listing.ts";

const files = (...titles: string[]) => titles.map((title) => ({ name: `${title}.md`, title, size: 1 }));
/**
 * The title "Plan" occurs in two folders, so a link to it must be resolved from the folder of the
 * current page. "index", "log" and "_index" are expected to stay out of the tree, which is why the
 * folder "empty" counts 0 pages.
 */
const listing: KnowledgeTreeListing = {
  rootPath: "/kb",
  rootFiles: files("index", "log", "Loose"),
  tree: [
    { dir: "empty", files: files("_index"), children: [] },
    { dir: "people", files: files("Buyer (DE)", "Plan"), children: [] },
    {
      dir: "topics",
      files: files("Plan"),
      children: [{ dir: "ai", files: files("Agent Memory"), children: [] }],
    },
  ],
  stats: { pages: 5, size: 5 },
  pendingPaths: [],
};

// Queries and fragments are dropped, a leading slash starts at the root, and a page that is not in
// the listing gives undefined.
test.each([
  ["../people/Plan.md#top", "people/Plan.md"],
  ["Plan.md?x", "topics/Plan.md"],
  ["/people/Plan.md", "people/Plan.md"],
  ["Buyer%20%28DE%29.md", "people/Buyer (DE).md"],
  ["knowledge\\ai\\Agent Memory.md", "topics/ai/Agent Memory.md"],
  ["Nobody.md", undefined],
])("in topics/Plan.md the link %s opens %s", (link, path) => {
  expect(resolveDocumentLink(listing, "topics/Plan.md", link)?.path).toBe(path);
});

// A folder counts the pages in its subfolders too: "topics" has 2. With a filter it counts only
// the matches, and the folders leading to a match appear open although none is in the set.
test.each([
  ["", ["people"], ["Loose.md", "empty 0", "people 2", "people/Buyer (DE).md", "people/Plan.md", "topics 2"]],
  ["agent", [], ["topics 1", "topics/ai 1", "topics/ai/Agent Memory.md"]],
  ["index", [], []],
])("with the filter %j and %j open the tree has %j", (filter, open, rows) => {
  const shown = treeRows(listing, filter, new Set(open));
  expect(shown.map(({ path, folder }) => (folder ? `${path} ${folder.count}` : path))).toEqual(rows);
});

// The front matter goes, and so does a first heading that equals the title in any case. Wiki links
// inside code, or to an unknown title, stay as written.
test.each([
  ["---\r\ntitle: x\r\n---\r\n\r\n# PLAN\r\n\r\nText\n\n---\n", "Text\n\n---\n"],
  ["# Another\n\nText", "# Another\n\nText"],
  ["[[Buyer (DE)#a|the *buyer]] [[Gone]]", "[the \\*buyer](../people/Buyer%20%28DE%29.md) [[Gone]]"],
  ["| [[Loose\\|it]] |", "| [it](../Loose.md) |"],
  ["`[[Loose]]`\n```\n[[Loose]]\n```", "`[[Loose]]`\n```\n[[Loose]]\n```"],
])("the reader shows %j as %j", (content, shown) => {
  expect(
    withWikiLinks(stripDuplicateTitle(content, "Plan"), "topics/Plan.md", pathsByTitle(listedPages(listing))),
  ).toBe(shown);
});

test("a repair request counts all findings and names twelve; suspects are only in the request", () => {
  const report: KnowledgeLintReport = {
    generatedAt: "",
    pageCount: 20,
    linkCount: 0,
    orphanPages: [..."abcdefghijklmnopqrst"],
    brokenLinks: [{ page: "a", target: "z" }],
    pagesWithoutSources: [],
    pendingPaths: [],
    indexIssues: [],
    evidence: { suspectCount: 3, errorCount: 0, unresolvedPages: [], unverifiableSourceCount: 0 },
  };
  // 20 orphans and 1 broken link; the 3 suspects are not added.
  expect(issueCountOf(report)).toBe(21);
  // Comparing the whole array also shows that kinds without findings get no line.
  expect(repairRequest(report).match(/^- .*/gm)).toEqual([
    "- 20 篇页面缺少合理关联：a、b、c、d、e、f、g、h、i、j、k、l",
    "- 1 个页面链接已失效：a → z",
    expect.stringMatching(/^- 有 3 个数字/),
  ]);
});

// The opacity is dropped in both notations.
test.each([
  [" #fa0", [255, 170, 0]],
  ["#22252d80", [34, 37, 45]],
  ["rgb(10 20 30 / 50%)", [10, 20, 30]],
  ["#ggg", undefined],
  ["transparent", undefined],
])("the colour %j has the channels %j", (text, channels) => {
  expect(parseCssColor(text)).toEqual(channels);
});
