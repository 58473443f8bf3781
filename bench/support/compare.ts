import { join } from "node:path";

/** Where `npm run bench` has built them. */
process.env.TAVO_TEST_PAGES ??= join(import.meta.dirname, "..", "..", "dist", "pages");

interface Comparison {
  /** What is measured, as a reader of the output understands it. */
  name: string;
  /** Each gives one measurement: a time, or a rate such as requests a second. */
  product: () => Promise<number>;
  baseline: () => Promise<number>;
  /** The promised ratio of product to baseline; without a promise the figure is only told. */
  atMost?: number;
  atLeast?: number;
  /** The promised distance between the two, in their own unit. */
  atMostMore?: number;
  rounds?: number;
}

/**
 * Measures product and baseline in turns, so that a busy moment of the machine meets both, and compares the
 * medians. A broken promise makes the run end with code 1.
 */
export async function compare(comparison: Comparison) {
  const { name, product, baseline, rounds = 5 } = comparison;
  const products: number[] = [];
  const baselines: number[] = [];
  // The first round only warms up.
  for (let round = 0; round <= rounds; round++) {
    const [ours, plain] = [await product(), await baseline()];
    if (round === 0) continue;
    products.push(ours);
    baselines.push(plain);
  }
  const [ours, plain] = [median(products), median(baselines)];
  const { kept, result, promise } = judge(comparison, ours, plain);
  report(kept, result, promise, `${name}: ${ours.toFixed(1)} beside ${plain.toFixed(1)}`);
}

/** A row of the table. */
export function report(kept: boolean, result: string, promise: string, name: string): void {
  console.log(`  ${kept ? "ok    " : "MISSED"} ${result.padStart(11)}  ${promise.padEnd(15)} ${name}`);
  if (!kept) process.exitCode = 1;
}

function judge({ atMost, atLeast, atMostMore }: Comparison, ours: number, plain: number) {
  if (atMostMore !== undefined) {
    const more = ours - plain;
    return { kept: more <= atMostMore, result: `${more.toFixed(2)} more`, promise: `at most ${atMostMore}` };
  }
  const ratio = ours / plain;
  const kept = (atMost === undefined || ratio <= atMost) && (atLeast === undefined || ratio >= atLeast);
  const promise = atMost ? `at most ${atMost}` : atLeast ? `at least ${atLeast}` : "no limit";
  return { kept, result: `${ratio.toFixed(2)} times`, promise };
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] as number;
}
