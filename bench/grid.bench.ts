/*
 * Prepares named pieces of work in one browser page and passes the processor time of pairs of them
 * to compare, each time with a limit. All measurements share the page and its DevTools session, so
 * they have to run one after another. The session reports a running total, and a measurement is
 * the difference between two readings of it.
 */
import { compare } from "./support/compare.ts";
import type { GridBench, WorkName } from "./support/gridPage.ts";
import { openBenchPage } from "./support/openBenchPage.ts";

declare const gridBench: GridBench;

const { page, close } = await openBenchPage("gridPage.ts");
const session = await page.context().newCDPSession(page);
// Measures processor time instead of elapsed time, so that other programs on the machine matter less.
await session.send("Performance.enable", { timeDomain: "threadTicks" });

async function timeSpent(): Promise<number> {
  const { metrics } = await session.send("Performance.getMetrics");
  // The counter is in seconds, so 0.25 becomes 250 ms. It counts from an earlier moment, so a
  // single reading means nothing by itself.
  return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0) * 1000;
}

async function measure(name: WorkName): Promise<number> {
  // Preparation ends before the first reading, so its cost is not part of the result.
  await page.evaluate((name) => gridBench.prepare(name), name);
  const before = await timeSpent();
  await page.evaluate(() => gridBench.run());
  return (await timeSpent()) - before;
}

await compare({
  name: "100 scrolled frames near row 100,000, filtered, sorted, 5,000 merges, beside a sheet of 100 rows (ms)",
  product: () => measure("frames"),
  baseline: () => measure("smallFrames"),
  atMost: 1.3,
  rounds: 25,
});

await compare({
  name: "those frames, beside a bare canvas loop of their lines and texts (ms)",
  product: () => measure("frames"),
  baseline: () => measure("bareFrames"),
  atMost: 3,
});

await compare({
  name: "100 frames in which every text is new, beside the bare loop (ms)",
  product: () => measure("pagedFrames"),
  baseline: () => measure("barePagedFrames"),
  atMost: 3,
});

await compare({
  name: "making a cell bold and undoing it, beside one structuredClone of the record (ms)",
  product: () => measure("boldAndUndo"),
  baseline: () => measure("clone"),
  atMost: 0.05,
  rounds: 3,
});

await compare({
  name: "sorting by a text column, beside Array.sort with one collator (ms)",
  product: () => measure("sort"),
  baseline: () => measure("plainSort"),
  atMost: 2,
});

await close();
