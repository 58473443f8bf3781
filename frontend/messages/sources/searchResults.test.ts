import { expect, test } from "vitest";
import { parseSearchResults, searchResultsOf, splitSources, withoutSearchData } from "./searchResults.ts";

const page = { title: "Importers", url: "https://example.com/a" };

test.each([
  ["marked results", `<!--SEARCH_JSON:${JSON.stringify([page])}-->\n1. Importers`, ["Importers"]],
  ["a bare list", JSON.stringify([page, { ...page, title: "Two" }]), ["Importers", "Two"]],
  [
    "results that would open a program or have no title",
    JSON.stringify([
      { ...page, url: "file:///C:/evil.exe" },
      { url: page.url },
      null,
      { ...page, url: "C:\\a" },
    ]),
    [],
  ],
  ["broken JSON", "<!--SEARCH_JSON:[{-->", []],
])("reads %s", (_, result, titles) => {
  expect(parseSearchResults(result).map(({ title }) => title)).toEqual(titles);
});

test("a page that several searches of a turn found is one source, at its first place", () => {
  const search = (...places: string[]) => ({
    id: "",
    name: "web_search",
    input: {},
    isExecuting: false,
    result: JSON.stringify(places.map((place) => ({ title: place, url: `https://example.com/${place}` }))),
  });
  const found = searchResultsOf([search("a", "b"), search("c", "a", "d")]);
  expect(found.map(({ title }) => title)).toEqual(["a", "b", "c", "d"]);
});

test.each([
  ["来源：\n[1] 《海关数据》 - https://a.com/1\n[2] 报告 https://b.com", ["海关数据", "报告"]],
  ["## References\n\n1. [Import report](https://a.com/1)\n2. https://b.com/x", ["Import report", ""]],
  ["**参考资料**\n- [1] 统计局：https://a.com", ["统计局"]],
  ["来源：\n[1] 海关数据\nhttps://a.com/1。\n[2] 报告\n   https://b.com", ["海关数据", "报告"]],
  ["来源：[1] 海关数据 https://a.com/1； [2] 报告 https://b.com。", ["海关数据", "报告"]],
])("takes the sources off an answer that ends with %j", (block, titles) => {
  const { text, sources } = splitSources(`答案\n\n${block}\n`);
  expect(text).toBe("答案");
  expect(sources.map(({ title }) => title)).toEqual(titles);
});

test("readers of a search's result are spared its data", () => {
  expect(withoutSearchData(`<!--SEARCH_JSON:${JSON.stringify([page])}-->\n\n1. Importers`)).toBe(
    "1. Importers",
  );
});

test.each([
  "价格仅供参考\n1. Hoa Binh https://hoabinh.vn\n2. Sai Gon https://saigon.vn",
  "Available resources:\n1. Guide https://a.com",
  "来源：\n1. 一篇没有网址的文章",
  "来源：\n1. 报告 https://a.com\n\n祝好",
  "Sources:\n1. Report https://a.com (read on Monday)",
  "来源：\n1. 一篇没有网址的文章\n2. 报告 https://a.com",
])("leaves %j as it is", (text) => {
  expect(splitSources(text)).toEqual({ text, sources: [] });
});

test("a long list does not hold the page up", () => {
  const lines = Array.from(
    { length: 50_000 },
    (_, index) => `[${index % 99}] ${" ".repeat(50)}x https://a.com/${"(".repeat(50)}`,
  );
  const started = process.cpuUsage();
  splitSources(lines.join("\n"));
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(5000);
});
