import { join } from "node:path";

/** The folder into which `npm run bench` has built the pages. */
process.env.TAVO_TEST_PAGES ??= join(import.meta.dirname, "..", "..", "dist", "pages");

interface Comparison {
  /** Says in the output what is measured. */
  name: string;
  /** Both functions return one measurement: a time, or a rate such as requests per second. */
  product: () => Promise<number>;
  baseline: () => Promise<number>;
  /** The limit for the ratio of product to baseline. Without a limit, the ratio is only printed. */
  atMost?: number;
  atLeast?: number;
  /** The limit for the difference between product and baseline, in their unit. */
  atMostMore?: number;
  rounds?: number;
}

/**
 * Measures product and baseline alternately, so that a busy moment of the machine affects both, and compares the
 * medians. If a limit isn't kept, the benchmark ends with exit code 1.
 */
export async function compare(comparison: Comparison) {
  const { name, product, baseline, rounds = 5 } = comparison;
  const products: number[] = [];
  const baselines: number[] = [];
  // The first round only warms up and isn't counted.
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

/** Prints one row of the results. */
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
