import { beforeAll, expect, test } from "vitest";
import { setLanguage } from "../../shell/i18n/language.ts";
import { configParser, createInitialForm, serializeConfig } from "./configParser.ts";
import { SecretMask } from "./SecretMask.ts";

beforeAll(() => setLanguage("en-US"));

test.each([
  {
    name: "文件",
    transport: "stdio" as const,
    command: "npx",
    args: ["D:\\My Files\\", "C:\\li"],
    env: { A: "1" },
    cwd: "~/erp",
    timeout: 300_000,
  },
  {
    name: "erp",
    transport: "http" as const,
    url: "https://erp.example/mcp",
    headers: { Authorization: "t" },
  },
])("$name reads back the same from the form and from JSON", (config) => {
  expect(configParser.fromForm(createInitialForm(config))).toEqual([{ ...config, enabled: true }]);
  expect(configParser.fromJson(serializeConfig(config))).toEqual([{ ...config, enabled: true }]);
});

test.each<[string, string, object | object[]]>([
  [
    "comments, and a comma after the last member",
    `{
      // Restart after a change
      "mcpServers": { "files": { "command": "npx", "args": ["-y", "files", "https://a.example//b"], } /* , */ },
    }`,
    { name: "files", command: "npx", args: ["-y", "files", "https://a.example//b"] },
  ],
  [
    "no outer braces",
    '"git": {"command": "uvx", "args": ["server-git"], "env": {"PORT": 80}},',
    { name: "git", command: "uvx", env: { PORT: "80" } },
  ],
  [
    "an editor's `servers`",
    '{"inputs": [], "servers": {"maps": {"type": "http", "url": " https://maps.example/mcp "}}}',
    { name: "maps", transport: "http", url: "https://maps.example/mcp" },
  ],
  [
    "an editor's settings",
    '{"mcp": {"servers": {"db": {"command": "docker", "args": ["run", "-i", "-e", "KEY", "db"]}}}}',
    { name: "db", command: "docker", args: ["run", "-i", "-e", "KEY", "db"] },
  ],
  [
    "`serverUrl`, and a limit in seconds",
    '{"mcpServers": {"crm": {"serverUrl": "https://crm.example/sse", "headers": {"X": "k"}, "timeout": 60}}}',
    { name: "crm", url: "https://crm.example/sse", headers: { X: "k" }, timeout: 60_000 },
  ],
  [
    "`httpUrl`, switched off",
    '{"mcpServers": {"erp": {"httpUrl": "https://erp.example/mcp", "timeout": 30000, "disabled": true}}}',
    { name: "erp", url: "https://erp.example/mcp", timeout: 30_000, enabled: false },
  ],
  [
    "no wrapper, and a server that is called like one",
    `{"a": {"command": "node", "cwd": "\${workspaceFolder}/a"}, "servers": {"command": "b"}}`,
    [
      { name: "a", cwd: `\${workspaceFolder}/a` },
      { name: "servers", command: "b" },
    ],
  ],
])("a published block with %s is read as it is meant", (_, text, servers) => {
  expect(configParser.fromJson(text)).toMatchObject([servers].flat());
});

test.each([
  ['{"b":{"command":"first"},"c":{}}', "first"],
  ['{"b":{},"a":{"command":"own"}}', "own"],
  ['{"command":"alone"}', "alone"],
])("with %s, a server that is edited keeps its name", (text, command) => {
  expect(configParser.fromJson(text, "a")).toMatchObject([{ name: "a", command }]);
});

test.each([
  ['{"mcpServers":{}}', "Config cannot be empty"],
  ['{"mcpServers":{"a":{"env":{}}}}', "“a” has neither a command nor a URL"],
  ['{"command":"npx","args":["-y"]}', "Server name is required"],
  [`{"a":{"command":"x","env":{"KEY":"\${input:key}"}}}`, `Put your own value in the place of \${input:key}`],
  ['{"a":{"env":{"KEY":"••••••#1x"}}}', "A hidden value was changed in part"],
])("the block %s is refused", (text, reason) => {
  expect(() => configParser.fromJson(text)).toThrow(reason);
});

test("a fault in a block is told without the key beside it", () => {
  expect(() => configParser.fromJson('{"a":{"env":{"K":sk-live-5521}}}')).toThrow(/^Unexpected token 's'$/);
});

test("hidden values come back wherever their masks stand, and stay hidden in a broken text", () => {
  const mask = new SecretMask("env and headers");
  const text = String.raw`{"a":{"command":"run","env":{"KEY":"sk-\"}:5521-live","ID":"7"}},"b":{"headers":{"X":"$&"}}}`;
  const hidden = mask.hide(text);
  expect(hidden).toBe(
    '{"a":{"command":"run","env":{"KEY":"••••••#1","ID":"••••••#2"}},"b":{"headers":{"X":"••••••#3"}}}',
  );
  expect(mask.reveal(hidden.replace("KEY", "TOKEN"))).toBe(text.replace("KEY", "TOKEN"));
  expect(mask.hide(text.replace('"env":{', '"env":'))).not.toContain("5521");

  const question = `{"a":{"env":{"KEY":"\${input:key}"}}}`;
  expect(mask.hide(question)).toBe(question);
});
