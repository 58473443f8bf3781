import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { appendFile, mkdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { until } from "../../../e2e/support/TestHost.ts";
import { localDay } from "../../../shared/localTime.ts";
import { flushPage } from "../pageLifecycle.ts";
import { configureLoggerPersistence, createLogger } from "./logger.ts";

let folder: string;
let reachable: boolean;

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "info").mockReturnValue();
  folder = mkdtempSync(join(tmpdir(), "tavo-logs-"));
  reachable = true;
  configureLoggerPersistence({
    logDir: async () => {
      if (!reachable) throw new Error("The host does not answer yet");
      return join(folder, "logs");
    },
    exists: async (path) => existsSync(path),
    mkdir: async (path, options) => void (await mkdir(path, options)),
    appendTextFile: (path, text) => appendFile(path, text),
    readDir: async (path) => readdirSync(path).map((name) => ({ name })),
    remove: (path) => rm(path),
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

const today = () => join(folder, "logs", `${localDay(new Date())}.log`);

test("warnings are in the day's file once the page has flushed, whatever their data", async () => {
  const log = createLogger("mail");
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  log.info("not for the file");
  log.warn("plain", 0);
  log.warn("with data", { tries: 2, cause: new Error("refused") });
  log.warn("circular", circular);
  await flushPage();
  const lines = readFileSync(today(), "utf8").split("\n");
  const start = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z /;
  expect(lines.map((line) => line.replace(start, ""))).toEqual([
    "[WARN] [mail] plain",
    expect.stringMatching(
      /^\[WARN\] \[mail\] with data \{"tries":2,"cause":"Error: refused\\n +at .*logger\.test\.ts/,
    ),
    "[WARN] [mail] circular",
    "",
  ]);
});

test("old day files go once the host can be reached, and nothing else does", async () => {
  reachable = false;
  createLogger("boot").warn("lost");
  await flushPage();
  const day = (daysAgo: number) => `${localDay(new Date(Date.now() - daysAgo * 86_400_000))}.log`;
  const kept = [day(1), day(6), "2020-1-1.log", "notes.txt"];
  await mkdir(join(folder, "logs"));
  for (const name of [...kept, day(8), "2020-01-01.log"]) writeFileSync(join(folder, "logs", name), "");

  reachable = true;
  createLogger("boot").warn("written");
  await flushPage();
  await until(() => !existsSync(join(folder, "logs", day(8))));
  expect(readdirSync(join(folder, "logs")).sort()).toEqual([...kept, day(0)].sort());
  expect(readFileSync(today(), "utf8")).toMatch(/written\n$/);
});
