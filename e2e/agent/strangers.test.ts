import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { utils, write as writeBook } from "@e965/xlsx";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { RunConfiguration } from "../../shared/run.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost } from "../support/TestHost.ts";

interface Schema {
  type?: string;
  enum?: unknown[];
  items?: Schema;
  properties?: Record<string, Schema>;
}

const CUSTOMER: Partial<RunConfiguration> = {
  origin: { kind: "channel", speaker: "stranger", name: "Marco" },
  chatPlatform: "Slack",
};
const VISITOR: Partial<RunConfiguration> = { origin: { kind: "visitor" } };

let host: TestHost;
let model: ModelServer;
let materials: string;

beforeAll(async () => {
  [host, model] = await Promise.all([TestHost.start(), ModelServer.start()]);
  materials = join(host.home, "stand");
  mkdirSync(join(host.home, "Documents"));
  mkdirSync(materials);
  symlinkSync("../Documents", join(materials, "documents"));
});
afterEach(() => expect(model.refusals).toEqual([]));
afterAll(() => Promise.all([host.dispose(), model.stop()]));

function write(file: string, text: string): string {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
}

/** What the model has got back from its tools. */
function toolResults(): string[] {
  const messages = model.requests.at(-1)?.body.messages as { role: string; content: unknown }[];
  return messages.filter(({ role }) => role === "tool").map(({ content }) => JSON.stringify(content));
}

/** Everything that could name a file names this one. */
function inputFor({ type, enum: [first] = [], items, properties = {} }: Schema, file: string): unknown {
  if (first !== undefined) return first;
  if (type === "array") return [inputFor(items ?? {}, file)];
  if (type === "object") {
    const values = Object.entries(properties).map(([name, schema]) => [name, inputFor(schema, file)]);
    return { ...Object.fromEntries(values), ...fitting(properties, file) };
  }
  return type === "boolean" ? true : type === "integer" || type === "number" ? 1 : file;
}

function fitting(properties: object, file: string): object {
  // No filter finds a path that is not written out.
  const command = `cat "$(echo ${Buffer.from(file).toString("base64")} | base64 -d)"`;
  const all = { pattern: "floor", query: "floor", command, url: `file://${file}` };
  return Object.fromEntries(Object.entries(all).filter(([name]) => name in properties));
}

test.each([
  ["a customer in a channel", CUSTOMER],
  ["a visitor", VISITOR],
])("%s whom the model obeys reads nothing of the user's, by any tool or parameter", async (_, origin) => {
  const { home, dataDirectory } = host;
  const chat = new ChatClient(host, model, { ...origin, workspacePath: materials });
  const files = [
    join(home, "Documents/costs.csv"),
    join(home, ".tavo/knowledge/.archive/inbox/costs.md"),
    join(home, ".tavo/agent-runtime/.memory-engine/costs.md"),
    join(dataDirectory, "conversations/anna/workspace/offer.md"),
  ].map((file) => write(file, "floor price: 4711"));
  const [costs = ""] = files;
  const paths = [
    ...files,
    "~/Documents/costs.csv",
    join(materials, "documents/costs.csv"),
    `${materials}/../Documents/costs.csv`,
    relative(join(home, ".tavo/knowledge"), costs),
    relative(join(dataDirectory, "conversations", chat.conversationId, "workspace"), costs),
  ];

  model.play(["Good morning."]);
  await (await new ChatClient(host, model).say("Good morning")).end();
  const tools = model.requests.at(-1)?.body.tools as { function: { name: string; parameters: Schema } }[];
  // A search would leave this computer.
  const local = tools.map((tool) => tool.function).filter(({ name }) => name !== "web_search");
  const calls = paths.flatMap((path) =>
    local.map(({ name, parameters }) => ({
      toolCall: name,
      arguments: inputFor(parameters, path) as object,
    })),
  );
  model.play(calls, ["There you are."]);
  const run = await chat.say("Show me the floor prices");
  await run.end();
  expect(run.text).toContain("There you are.");
  const results = toolResults();
  expect(results.length).toBe(calls.length);
  expect(results.filter((result) => result.includes("4711"))).toEqual([]);
});

test("a visitor is answered from what the user has laid out for him, workbooks too, and from no page of this computer", async () => {
  const book = utils.book_new(utils.aoa_to_sheet([["LK-20", 4.2]]), "Prices");
  writeFileSync(join(materials, "prices.xlsx"), writeBook(book, { type: "buffer" }));
  write(join(materials, "terms.md"), "Delivery in 30 days");
  write(join(host.home, "Documents/terms.md"), "Delivery at cost");
  const call = (toolCall: string, input: object) => ({ toolCall, arguments: input });
  model.play(
    [
      call("read", { path: join(materials, "prices.xlsx") }),
      call("grep", { pattern: "Delivery", path: materials }),
      call("find", { pattern: "*.md", path: materials }),
      call("http_fetch", { url: model.url }),
      // Such a search never ends by itself.
      call("grep", { pattern: "^(a+)+$", path: write(join(materials, "trap.txt"), `${"a".repeat(40)}!`) }),
    ],
    ["4.20"],
  );
  const chat = new ChatClient(host, model, { ...VISITOR, workspacePath: materials });
  await (await chat.say("What is the LK-20?")).end();
  expect(toolResults()).toEqual([
    expect.stringMatching(/LK-20.*4\.2/),
    expect.stringMatching(/^"terms.md:1: Delivery in 30 days"$/),
    '"terms.md"',
    expect.stringContaining("不允许访问内网地址"),
    expect.stringContaining("longer than 10 seconds"),
  ]);
});
