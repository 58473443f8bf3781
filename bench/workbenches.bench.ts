// Measures the program's start with 1,000 saved workbenches of five tabs each, beside one without any.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { compare } from "./support/compare.ts";
import { timedStarts } from "./support/timedStarts.ts";

const folder = mkdtempSync(join(tmpdir(), "tavo-bench-workbenches-"));
const [full, empty] = [join(folder, "full"), join(folder, "empty")];

function savedWorkbench(number: number) {
  const tabs = Array.from({ length: 5 }, (_, place) => ({
    id: crypto.randomUUID(),
    url: `https://supplier-${number}.example.com/products/stainless-steel-fasteners?page=${place}`,
    title: `不锈钢紧固件 批发价格与起订量 第 ${place + 1} 页`,
    lastAccessTime: Date.now(),
  }));
  const tabOrder = tabs.map(({ id }) => `browser:${id}`);
  return {
    visible: true,
    width: 680,
    activeTabId: tabs[0]?.id,
    activeWorkbenchTabId: tabOrder[0],
    tabOrder,
    tabs,
    files: [],
  };
}

const conversations = Object.fromEntries(
  Array.from({ length: 1000 }, (_, number) => [`c${number}`, savedWorkbench(number)]),
);
mkdirSync(join(full, "data", "browser"), { recursive: true });
mkdirSync(empty);
writeFileSync(
  join(full, "data", "browser", "panel-state.json"),
  JSON.stringify({ version: 5, width: 680, conversations }),
);

const starts = await timedStarts();
try {
  // Measured until the user can type: when the API first answers, the file with the saved workbenches hasn't been read
  // yet.
  const startIn = (home: string) => async () => (await starts.program("typing", { home })).milliseconds;
  await compare({
    name: "start until the composer takes a key, with 1,000 saved workbenches",
    atMost: 1.05,
    rounds: 11,
    product: startIn(full),
    baseline: startIn(empty),
  });
} finally {
  starts.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
