import { expect, test } from "vitest";
import { resultText } from "../../agent/tools/BackendToolResultAdapter.ts";
import { BrowserActionAdapter, type InvokeBrowserTool, textsOf, uploadsOf } from "./BrowserActionAdapter.ts";
import { compileAction } from "./browserActions.ts";
import { fitOutcomes } from "./fitOutcomes.ts";

const { signal } = new AbortController();
const run = (input: Record<string, unknown>, invoke: InvokeBrowserTool) =>
  new BrowserActionAdapter(import.meta.dirname).execute(input, invoke, signal);

test.each([
  ["123456789012345678", "123456789012345678"],
  ["1.10", "1.10"],
  ['{"declaration": 123456789012345678}', '{"declaration": 123456789012345678}'],
  ['{"price":1.1,"names":["a"]}', { price: 1.1, names: ["a"] }],
  ["true", true],
  ["轴承", "轴承"],
  ["", ""],
])("what a page says as %j, the model reads as %j", async (text, data) => {
  const { results } = await run({ action: " Get_Title " }, async () => ({ text, isError: false }));
  expect(results).toEqual([{ action: "get_title", success: true, data }]);
});

test.each([
  [{ action: "click", ref: "@e7", selector: "" }, "click", { selector: "@e7" }],
  [
    { action: "waitforurl", url: "**/paid", timeout: "900" },
    "wait_for_url",
    { url: "**/paid", timeoutMs: 900 },
  ],
  [{ action: "wait_ms", timeout: 5 }, "wait_ms", { timeoutMs: 5 }],
  [{ action: "navigate", url: "example.com" }, "open", { url: "example.com" }],
  [
    { action: "select", selector: "#a", values: [" SKF ", "", 5] },
    "select",
    { selector: "#a", values: ["SKF", "5"] },
  ],
  [{ action: "fill", selector: "#a", text: "", path: "/x" }, "fill", { selector: "#a", value: "" }],
  [{ action: "keyboard", keys: "Shift+Tab" }, "press", { key: "Shift+Tab" }],
  [{ action: "type", selector: "#a", value: 7 }, "type", { selector: "#a", value: "7" }],
  [{ action: "select", selector: "#a", value: "SKF" }, "select", { selector: "#a", values: ["SKF"] }],
  [
    { action: "GetByText", text: "Save", subaction: "fill" },
    "getbytext",
    { text: "Save", subaction: "fill" },
  ],
])("%j calls %s with %j", (action, tool, input) => {
  expect(compileAction(action.action.toLowerCase(), action)).toEqual({
    toolName: `agent_browser_${tool}`,
    input,
  });
});

test("however long the pages of a batch are, each outcome is told", async () => {
  const { results } = await run({ actions: Array(5).fill({ action: "read" }) }, async () => ({
    text: '"a"\n'.repeat(9000),
    isError: false,
  }));
  const short = { action: "get_title", success: true, data: "Prices" };
  const text = resultText(fitOutcomes({ batch: true, results: [...results, short] }, 50_000));
  expect(text.length).toBeLessThanOrEqual(50_000);
  expect(JSON.parse(text).results).toEqual([
    ...Array(5).fill(expect.objectContaining({ action: "read", success: true })),
    short,
  ]);
});

test("a call without actions fails, one without a name is told so, and a stop is no outcome", async () => {
  const never: InvokeBrowserTool = async () => {
    throw new Error("Not to be called");
  };
  await expect(run({ actions: [] }, never)).rejects.toThrow("至少需要一个浏览器动作");
  expect(await run({ actions: [{}], bail: false }, never)).toEqual({
    batch: false,
    results: [{ action: "", success: false, error: "缺少 action" }],
  });
  const stop = new AbortController();
  const stopped = new BrowserActionAdapter(import.meta.dirname).execute(
    { actions: [{ action: "back" }, { action: "back" }] },
    async () => {
      stop.abort(new Error("Stopped"));
      throw new Error("Failed meanwhile");
    },
    stop.signal,
  );
  await expect(stopped).rejects.toThrow("Stopped");
});

test("what a call has handed in, the same call hands in again only after a look at the page", async () => {
  const adapter = new BrowserActionAdapter(import.meta.dirname);
  let pressed = 0;
  const call = (...actions: object[]) =>
    adapter.execute(
      { actions },
      async (tool) => {
        if (tool.endsWith("_click")) pressed++;
        return { text: "", isError: tool.endsWith("_wait_for_text") };
      },
      signal,
    );
  const next = { action: "click", selector: "@e1" };
  for (let page = 0; page < 3; page++) await call(next);
  expect(pressed).toBe(3);
  const reply = [
    { action: "fill", selector: "@e2", value: "Yes" },
    next,
    { action: "wait_for_text", text: "Sent" },
  ];
  await call(...reply);
  await expect(call(...reply)).rejects.toThrow("没有再次执行");
  expect(pressed).toBe(4);
  await call({ action: "snapshot" });
  await call(...reply);
  expect(pressed).toBe(5);

  await call({ action: "fill", selector: "@e2", value: "Yes" });
  await call(next);
  await expect(call(next)).rejects.toThrow("没有再次执行");
});

test("a call tells which files and lists of addresses it would hand to which site", () => {
  const upload = { action: "Upload", selector: "@e1", files: ["prices.xlsx"] };
  const open = "https://portal.example/in";
  expect(uploadsOf(upload, open)).toEqual([{ to: "portal.example", text: "prices.xlsx" }]);
  const actions = [{ action: "open", url: "https://other.example" }, upload, { action: "read" }];
  for (const written of [actions, JSON.stringify(actions)]) {
    expect(uploadsOf({ actions: written }, open)).toEqual([{ to: "other.example", text: "prices.xlsx" }]);
  }
  const fill = (value: string) => uploadsOf({ action: "fill", selector: "@e2", value }, open);
  const list = "Sol, a@sol.example\nNord, b@nord.example\nLumo, c@lumo.example";
  expect(fill(list)).toEqual([{ to: "portal.example", text: list }]);
  expect(fill("Please write to li@trader.example or office@trader.example")).toEqual([]);
  const typed = [actions[0], { action: "type", selector: "@e2", text: "Pay to DE89" }];
  expect(textsOf({ actions: typed }, open)).toContainEqual({ to: "other.example", text: "Pay to DE89" });
});
