import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { type CommandName, invokeCommand } from "../../shared/api/commands.ts";
import { readTextFile } from "../../shared/api/files.ts";
import { connectModel, TEST_KEY } from "../support/connectModel.ts";
import { filesHolding } from "../support/filesHolding.ts";
import { reload, TestHost } from "../support/TestHost.ts";

let host: TestHost;
afterEach(() => host?.dispose());

const invoke = async (cmd: CommandName, args = {}) => {
  const answer = await host.call(invokeCommand, { cmd, args });
  return answer.success ? answer.data : answer;
};

test("a secret survives a crash, and nothing on disk or in the log tells it", async () => {
  const secret = "sk-最高机密-4f7d1c";
  host = await TestHost.start();
  await invoke("secret_set", { key: "provider:openai", value: secret });
  await host.kill();
  const firstLog = host.output;

  host = await TestHost.start({ home: host.home });
  expect(await invoke("secret_get", { key: "provider:openai" })).toBe(secret);

  expect(filesHolding(["provider:openai"], host.home)).not.toEqual([]);
  expect(filesHolding([secret], host.home)).toEqual([]);
  expect(firstLog + host.output).not.toContain(secret);

  await invoke("secret_set", { key: "mail", value: "x" });
  await invoke("secret_clear_all", { knownKeys: ["provider:openai"] });
  expect(await invoke("secret_list")).toEqual(["mail"]);
  expect(await invoke("secret_get", { key: "provider:openai" })).toBeNull();
});

test("the window's browser keeps no copy of a typed key, of what the page has read, or of the token", async () => {
  host = await TestHost.start({ window: "headless" });
  const path = join(host.home, "prices.txt");
  const text = "Our lowest price is 4.20";
  writeFileSync(path, text);
  const page = await host.page();
  const answer = await page.evaluate(
    async ([address, token]) => (await fetch(address, { headers: { "x-tavoagent-token": token } })).text(),
    [`${host.apiBase}${readTextFile.path}?${new URLSearchParams({ path })}`, host.apiToken] as const,
  );
  expect(answer).toContain(text);
  await connectModel(page);
  await host.quit();
  expect(filesHolding([TEST_KEY, text, host.apiToken], host.dataDirectory)).toEqual([]);
  // Its offer to keep the key is no part of the page; the settings that it wrote at its end tell of it.
  const preferences = readFileSync(join(host.dataDirectory, "window", "Default", "Preferences"), "utf8");
  expect(JSON.parse(preferences)).toMatchObject({ credentials_enable_service: false });
});

test("damaged secrets are put aside, which the user is told once, and the program works without them", async () => {
  const home = mkdtempSync(join(tmpdir(), "tavo-test-"));
  const data = join(home, "data");
  mkdirSync(data);
  writeFileSync(join(data, "secrets.json"), "");
  writeFileSync(join(data, "secrets.key"), "half a key");
  writeFileSync(join(data, "secrets.unreadable.json"), '{"version":2,"ent');
  host = await TestHost.start({ home, window: "headless" });
  await invoke("secret_set", { key: "mail", value: "new" });
  expect(await invoke("secret_list")).toEqual(["mail"]);
  const kept = readdirSync(data).filter((name) => name.includes(".damaged-"));
  expect(kept.sort().map((name) => readFileSync(join(data, name), "utf8"))).toEqual([
    "",
    "half a key",
    '{"version":2,"ent',
  ]);

  const page = await host.page();
  const notice = page.getByRole("alert").filter({ hasText: "Saved passwords cannot be read" });
  const told = await notice.innerText();
  for (const text of [join(data, "secrets."), ...kept]) expect(told).toContain(text);
  const [answer] = await Promise.all([
    page.waitForResponse((response) =>
      Boolean(response.request().postData()?.includes("secret_damaged_files")),
    ),
    reload(page),
  ]);
  expect(await answer.json()).toMatchObject({ data: [] });
  expect(await notice.count()).toBe(0);
});

test("a host without a window that cannot read its secrets ends with a failure and keeps the file", async () => {
  const home = mkdtempSync(join(tmpdir(), "tavo-test-"));
  const file = join(home, "data", "secrets.json");
  mkdirSync(join(home, "data"));
  writeFileSync(file, '{"version":9}');
  await expect(TestHost.start({ home })).rejects.toThrow("ended with code 1");
  expect(readFileSync(file, "utf8")).toBe('{"version":9}');
  rmSync(home, { recursive: true, maxRetries: 5 });
});
