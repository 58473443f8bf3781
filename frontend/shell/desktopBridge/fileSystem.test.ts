import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { TestHost, until } from "../../../e2e/support/TestHost.ts";
import type { FileChangeEvent } from "../../../shared/api/files.ts";
import { realtimeClient } from "../api/RealtimeClient.ts";
import { exists, mkdir, readDir, readFile, remove, watch, writeFile } from "./fileSystem.ts";
import { createHtmlPreviewUrl } from "./htmlPreview.ts";
import { homeDir } from "./paths.ts";

let host: TestHost;

beforeAll(async () => {
  host = await TestHost.start();
  const { apiBase, apiToken } = host;
  vi.stubGlobal("window", { __TAVOAGENT_CONFIG__: { apiBase, apiToken } });
  realtimeClient.connect(apiToken);
  await until(() => realtimeClient.isConnected());
});
afterAll(async () => {
  realtimeClient.disconnect();
  vi.unstubAllGlobals();
  await host.dispose();
});

test("bytes come back as they were written, and a file that is gone is no failure", async () => {
  const folder = join(await homeDir(), "报价", "2026");
  await mkdir(folder, { recursive: true });
  const file = join(folder, "photo.png");
  const bytes = Uint8Array.from({ length: 100_000 }, (_, index) => index % 256);
  await writeFile(file, bytes);
  expect(await readFile(file)).toEqual(bytes);
  expect(await readDir(folder)).toEqual([
    { name: "photo.png", path: file, isDirectory: false, isLink: false },
  ]);
  await remove(file);
  await remove(file);
  expect(await exists(file)).toBe(false);
});

test("a watch reports the changes below its own path alone, until it ends", async () => {
  const [own, other] = ["own", "own-too"].map((name) => join(host.home, name));
  if (!own || !other) throw new Error("Two folders");
  for (const folder of [own, other]) mkdirSync(folder);
  const events: FileChangeEvent[] = [];
  const endWatch = await watch(own, (event) => events.push(event));
  const endOther = await watch(other, () => {});
  writeFileSync(join(other, "a.txt"), "a");
  writeFileSync(join(own, "b.txt"), "b");
  await until(() => events.length > 0);
  expect(new Set(events.flatMap((event) => event.paths))).toEqual(new Set([join(own, "b.txt")]));
  await endOther();
  await endWatch();
});

test("an HTML file that is missing gets no address, and the reason is told", async () => {
  await expect(createHtmlPreviewUrl(join(host.home, "none.html"))).rejects.toThrow(
    /^Failed to create HTML preview \(HTTP \d+\): /,
  );
});
