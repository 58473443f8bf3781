import { expect, test } from "vitest";
import type { SearchExecution } from "../../../shared/webSearch.ts";
import { createWebSearchTool } from "./webSearchTool.ts";

test("the results of one run are numbered through, and a page that is found again keeps its number", async () => {
  const found = [
    ["https://a.example", "https://b.example/x"],
    ["https://c.example/", "https://a.example/"],
  ];
  const tool = createWebSearchTool(async () => {
    const results = found.shift()?.map((url) => ({ title: url, url, snippet: "", engines: [], score: 1 }));
    return { results, providers: [], failures: [], plan: {} } as unknown as SearchExecution;
  });
  const numbers = async () =>
    String(await tool.execute({ query: "chairs" }, new AbortController().signal)).match(/^\d+(?=\. \*\*)/gm);
  expect(await numbers()).toEqual(["1", "2"]);
  expect(await numbers()).toEqual(["3", "1"]);
});
