/*
 * Runs the search tool with a fake search function, so that no browser is needed. One test follows
 * source numbers over two calls of the same tool; the other looks at the request that reaches the
 * search after the model's input has been read.
 */
import { expect, test } from "vitest";
import { toolInput } from "../../../runtime/loop/toolInput.ts";
import type { SearchExecution, WebSearchRequest } from "../../../shared/webSearch.ts";
import { createWebSearchTool } from "./webSearchTool.ts";

test("the results of one run are numbered through, and a page that is found again keeps its number", async () => {
  const found = [
    ["https://a.example", "https://b.example/x"],
    ["https://c.example/", "https://a.example/"],
  ];
  // Each call takes the next list from `found`. The repeated page has a final slash the second
  // time, so the test also covers that both spellings share number 1.
  const tool = createWebSearchTool(async () => {
    const results = found.shift()?.map((url) => ({ title: url, url, snippet: "", engines: [], score: 1 }));
    return { results, providers: [], failures: [], plan: {} } as unknown as SearchExecution;
  });
  const numbers = async () =>
    String(await tool.execute({ query: "chairs" }, new AbortController().signal)).match(/^\d+(?=\. \*\*)/gm);
  expect(await numbers()).toEqual(["1", "2"]);
  expect(await numbers()).toEqual(["3", "1"]);
});

test("a choice that does not exist counts as left out, and without words nothing is searched", async () => {
  const requests: WebSearchRequest[] = [];
  const tool = createWebSearchTool(async (request) => {
    requests.push(request);
    return { results: [], providers: [], failures: [], plan: {} } as unknown as SearchExecution;
  });
  const call = (input: Record<string, unknown>) =>
    tool.execute(toolInput(tool, { arguments: input }), new AbortController().signal);
  // Three of these are not on offer: the news engine is hidden from the model, and the scene and
  // "year" are unknown. "jp" is valid and must get through.
  const choices = { engine: "google-news", scene: "shopping", freshness: "year", region: "jp" };
  expect(await call({ query: " chairs ", count: "many", ...choices })).toBe(
    "没有找到与「chairs」相关的搜索结果。",
  );
  expect(await call({ query: " " })).toBe("Error: query 不能为空");
  // `toEqual` ignores keys whose value is undefined, so the dropped choices need not be listed. A
  // single request also proves that the blank query was not searched.
  expect(requests).toEqual([{ query: "chairs", count: Number.NaN, region: "jp" }]);
});
