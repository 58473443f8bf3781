/*
 * Tests what happens to a server's configuration while somebody edits it: the way through form or
 * JSON and back, the reading of pasted blocks, and the masking of secrets. The cases use the real
 * parser and mask together with the English texts.
 */
import { beforeAll, expect, test } from "vitest";
import { setLanguage } from "../../shell/i18n/language.ts";
import { configParser, createInitialForm, serializeConfig } from "./configParser.ts";
import { SecretMask } from "./SecretMask.ts";

// The expected error messages below are in English.
beforeAll(() => setLanguage("en-US"));

// The arguments contain a space and a backslash at the end, which must survive being joined into
// one line and split again.
test.each([
  {
    name: "文件",
    transport: "stdio" as const,
    command: "npx",
    args: ["D:\\My Files\\", "C:\\li"],
    env: { A: "1" },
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

// Each row has the text, the name of the server being edited, and the outcome: part of an error
// message, or the fields that the servers must at least have. In the second row no server is
// called "a", so the first definition is taken and keeps the name "a".
test.each<[string, string | undefined, object[] | string]>([
  [
    '{"mcpServers":{"b":{"url":" http://b ","command":"x"},"a":{"env":{"PORT":80}}}}',
    undefined,
    [
      { name: "b", transport: "http", url: "http://b" },
      { name: "a", command: "npx", args: [], env: { PORT: "80" } },
    ],
  ],
  ['{"b":{"command":"first"},"c":{}}', "a", [{ name: "a", command: "first" }]],
  ['{"b":{},"a":{"command":"own"}}', "a", [{ name: "a", command: "own" }]],
  ['{"mcpServers":{}}', undefined, "Config cannot be empty"],
  ['{"command":"npx","args":["-y"]}', undefined, "command must be a JSON object"],
  ['{"a":{"env":{"KEY":"••••••#1x"}}}', undefined, "A hidden value was changed in part"],
])("the block %s, while editing %s", (text, editingName, outcome) => {
  const parse = () => configParser.fromJson(text, editingName);
  if (typeof outcome === "string") expect(parse).toThrow(outcome);
  else expect(parse()).toMatchObject(outcome);
});

test("a fault in a block is told without the key beside it", () => {
  // The `$` matters: the test fails if any of the quoted text is left after the token.
  expect(() => configParser.fromJson('{"a":{"env":{"K":sk-live-5521}}}')).toThrow(/^Unexpected token 's'$/);
});

test("hidden values come back wherever their masks stand, and stay hidden in a broken text", () => {
  const mask = new SecretMask("env and headers");
  // The first secret contains an escaped quote and a brace, at which a simpler pattern would stop.
  // "$&" has a special meaning in a replacement string and must come back literally.
  const text = String.raw`{"a":{"command":"run","env":{"KEY":"sk-\"}:5521-live","ID":"7"}},"b":{"headers":{"X":"$&"}}}`;
  const hidden = mask.hide(text);
  expect(hidden).toBe(
    '{"a":{"command":"run","env":{"KEY":"••••••#1","ID":"••••••#2"}},"b":{"headers":{"X":"••••••#3"}}}',
  );
  expect(mask.reveal(hidden.replace("KEY", "TOKEN"))).toBe(text.replace("KEY", "TOKEN"));
  // Without its brace, the `env` block is no longer recognised. The key stays hidden because its
  // literal was remembered and is long enough to be replaced anywhere.
  expect(mask.hide(text.replace('"env":{', '"env":'))).not.toContain("5521");
});
