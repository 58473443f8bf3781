// What the page's heap keeps of the screens that the user has opened and left.
import { places } from "../e2e/looks/screens.ts";
import { TradingHouse } from "../e2e/looks/TradingHouse.ts";
import { Visitor } from "../e2e/looks/Visitor.ts";
import { compare } from "./support/compare.ts";

const house = await TradingHouse.open();
const visitor = new Visitor(house.page);
const session = await house.page.context().newCDPSession(house.page);

/** In megabytes. */
async function heapAfter(rounds: number): Promise<number> {
  for (let round = 0; round < rounds; round++) {
    for (const screen of Object.values(places)) {
      await visitor.open(screen);
      await visitor.leave();
    }
  }
  await visitor.open(places.welcome);
  await session.send("HeapProfiler.collectGarbage");
  return (await session.send("Runtime.getHeapUsage")).usedSize / 1_000_000;
}

try {
  const first = await heapAfter(1);
  const last = await heapAfter(9);
  await compare({
    name: "megabytes of heap after ten rounds through every screen, beside the first",
    atMost: 1.2,
    rounds: 1,
    product: async () => last,
    baseline: async () => first,
  });
} finally {
  await house.close();
}
