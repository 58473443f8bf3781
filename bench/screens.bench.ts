// Measures how much memory the page still uses after the user has opened and left every screen.
import { places } from "../e2e/looks/screens.ts";
import { TradingHouse } from "../e2e/looks/TradingHouse.ts";
import { Visitor } from "../e2e/looks/Visitor.ts";
import { compare } from "./support/compare.ts";

interface HeapSnapshot {
  snapshot: { meta: { node_fields: string[]; node_types: [string[]] } };
  /**
   * All objects in the page's memory, as one flat list of numbers. `node_fields` names the numbers that each object
   * has.
   */
  nodes: number[];
}

const house = await TradingHouse.open();
const visitor = new Visitor(house.page);
const session = await house.page.context().newCDPSession(house.page);
let snapshotText = "";
session.on("HeapProfiler.addHeapSnapshotChunk", ({ chunk }) => {
  snapshotText += chunk;
});

/**
 * The size of the page's heap in megabytes after this many rounds through all screens. `withoutCode` leaves out
 * compiled code: the browser compiles more and more of what is used often, so only the growth of the rest is a leak.
 */
async function heapAfter(rounds: number): Promise<{ all: number; withoutCode: number }> {
  for (let round = 0; round < rounds; round++) {
    for (const screen of Object.values(places)) {
      await visitor.open(screen);
      await visitor.leave();
    }
  }
  await visitor.open(places.welcome);
  await session.send("HeapProfiler.collectGarbage");
  const { usedSize } = await session.send("Runtime.getHeapUsage");
  return { all: usedSize / 1_000_000, withoutCode: (await sizeWithoutCode()) / 1_000_000 };
}

async function sizeWithoutCode(): Promise<number> {
  snapshotText = "";
  await session.send("HeapProfiler.takeHeapSnapshot");
  const { snapshot, nodes }: HeapSnapshot = JSON.parse(snapshotText);
  const { node_fields: fields, node_types: types } = snapshot.meta;
  const [type, size] = [fields.indexOf("type"), fields.indexOf("self_size")];
  let sum = 0;
  for (let node = 0; node < nodes.length; node += fields.length) {
    const kind = types[0][nodes[node + type] as number];
    if (kind !== "code" && kind !== "native") sum += nodes[node + size] as number;
  }
  return sum;
}

try {
  const first = await heapAfter(1);
  const last = await heapAfter(9);
  await compare({
    name: "megabytes of heap after ten rounds through every screen, beside the first",
    atMost: 1.2,
    rounds: 1,
    product: async () => last.all,
    baseline: async () => first.all,
  });
  await compare({
    name: "those of them that are no compiled code",
    atMost: 1.05,
    rounds: 1,
    product: async () => last.withoutCode,
    baseline: async () => first.withoutCode,
  });
} finally {
  await house.close();
}
