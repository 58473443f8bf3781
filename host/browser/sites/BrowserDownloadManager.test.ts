/*
 * Checks how downloads are matched to waiting callers, named, timed out and reported, using a real
 * temporary folder but fake downloads and a fake clock. `begin` hands the manager a download whose
 * end the test decides. Those that a wait has claimed go to its path; the others lead to a
 * proposal to the user, recorded in `proposals` and answered with `chosen`.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Download, DownloadEnd } from "../../../desktop/views/View.ts";
import { Signal } from "../../../shared/Signal.ts";
import { BrowserDownloadManager } from "./BrowserDownloadManager.ts";

let folder: string;
let proposals: string[];
/** Where the user wants his files; nowhere unless a test says so. */
let chosen: string | undefined;
let manager: BrowserDownloadManager;

beforeEach(() => {
  vi.useFakeTimers();
  folder = mkdtempSync(join(tmpdir(), "tavo-downloads-"));
  proposals = [];
  chosen = undefined;
  manager = new BrowserDownloadManager({
    downloadsFolder: async () => folder,
    choosePath: async (proposal) => {
      proposals.push(proposal);
      return chosen;
    },
  });
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

/**
 * The end is settled before the manager sees the download, except with "never", which leaves it
 * open until `cancel` is called. No file is written in any case.
 */
function begin(viewId: number, fileName: string, end: DownloadEnd | "never" = "completed"): Download {
  const { promise, resolve } = Promise.withResolvers<DownloadEnd>();
  if (end !== "never") resolve(end);
  const download = {
    viewId,
    fileName,
    progressed: new Signal(),
    saveAs: () => promise,
    cancel: () => resolve("cancelled"),
  };
  manager.receive(download as unknown as Download);
  return download as unknown as Download;
}

test("a page's waits are served in their order; one that has given up leaves the others", async () => {
  // The `catch` is attached at once, since the wait is rejected while the clock is being moved,
  // before the test awaits it.
  const late = manager.waitForNextDownload(1, join(folder, "late"), 100).catch(String);
  const waits = ["first", "second"].map((name) => manager.waitForNextDownload(1, join(folder, name)));
  await vi.advanceTimersByTimeAsync(100);
  expect(await late).toContain("等待下载开始超时（100ms）");
  // Page 2 has no wait, so this one must go to the user and leave page 1's queue untouched.
  begin(2, "the user's.pdf");
  begin(1, "a.pdf");
  begin(1, "b.pdf");
  expect(await Promise.all(waits)).toMatchObject([
    { filename: "a.pdf", path: join(folder, "first") },
    { filename: "b.pdf", path: join(folder, "second") },
  ]);
  expect(proposals).toEqual([join(folder, "the user's.pdf")]);
});

test("the server's name neither leaves the folder, nor replaces a file, nor makes it rules for the agent", async () => {
  writeFileSync(join(folder, "报价.xlsx"), "mine");
  // The first two both reduce to the name of the existing file. They get (1) and (2) although the
  // fake download saves nothing, so a name already given out counts as taken.
  const names = ["../../报价.xlsx", "..\\报价.xlsx", "..", "agents.MD", ".tavo.md"];
  const waits = names.map(() => manager.waitForNextDownload(1));
  for (const name of names) begin(1, name);
  expect((await Promise.all(waits)).map(({ path }) => path)).toEqual(
    ["报价 (1).xlsx", "报价 (2).xlsx", "download", "download-agents.MD", "download-.tavo.md"].map((name) =>
      join(folder, name),
    ),
  );
  // The five waits are used up, so this download goes to the user, and the proposed name gets the
  // same prefix.
  begin(1, "TAVO.md");
  await expect.poll(() => proposals).toEqual([join(folder, "download-TAVO.md")]);
});

test("a download may be slow, but not stand still for a minute", async () => {
  let outcome = "waiting";
  manager.waitForNextDownload(1, join(folder, "big")).catch((error) => {
    outcome = error.message;
  });
  const download = begin(1, "big", "never");
  // Progress after 50 seconds starts the minute anew: at 100 seconds just 50 have passed without
  // progress, and the last 10 complete the 60.
  await vi.advanceTimersByTimeAsync(50_000);
  download.progressed.emit();
  await vi.advanceTimersByTimeAsync(50_000);
  expect(outcome).toBe("waiting");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(outcome).toBe("下载未完成：interrupted");
});

test("the user hears of a file that he has not got, unless he did not want it", async () => {
  const lost: string[] = [];
  manager.failed.on((fileName) => lost.push(fileName));
  begin(1, "unwanted.csv", "interrupted");
  // `chosen` may change only after the first proposal has been answered with undefined; otherwise
  // the unwanted file would count as wanted.
  await expect.poll(() => proposals).toHaveLength(1);
  chosen = join(folder, "价格.csv");
  begin(1, "prices.csv");
  begin(1, "prices.csv", "interrupted");
  // Of the two wanted files just the interrupted one is reported, under the name the user chose,
  // not the server's.
  await expect.poll(() => lost).toEqual(["价格.csv"]);
});
