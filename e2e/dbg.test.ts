/*
 * Reloads the page of a headless host three times under the CPU profiler and prints when each
 * load, its first nine resources and its paints came.
 */
import { test } from "vitest";
import { writeFileSync } from "node:fs";
import { TestHost } from "./support/TestHost.ts";
test("x", async () => {
  const host = await TestHost.start({ window: "headless" });
  const page = await host.page();
  const s = await page.context().newCDPSession(page);
  // The interval is in microseconds and has to be set before the profiler starts.
  await s.send("Profiler.enable"); await s.send("Profiler.setSamplingInterval", { interval: 200 });
  for (let i = 0; i < 3; i++) {
    await s.send("Profiler.start");
    await page.evaluate(() => { location.reload(); }); await new Promise(r => setTimeout(r, 1500));
    const { profile } = await s.send("Profiler.stop");
    // Each round overwrites this file, so the profile of the third remains.
    writeFileSync("/tmp/page.cpuprofile", JSON.stringify(profile));
    console.log(JSON.stringify(await page.evaluate(() => { const n = performance.getEntriesByType("navigation")[0] as any; return ({ n: [n.responseEnd, n.domInteractive, n.domContentLoadedEventEnd, n.loadEventEnd].map(Math.round), res: performance.getEntriesByType("resource").slice(0,9).map(r => [r.name.split("/").at(-1), Math.round(r.startTime), Math.round((r as any).responseEnd)]), paint: performance.getEntriesByType("paint").map(p => [p.name, Math.round(p.startTime)]) }) }, undefined)));
  }
  await host.dispose();
}, 30000);
