import { cutMiddle, resultText } from "../../agent/tools/BackendToolResultAdapter.ts";
import type { BrowserActionResult } from "./BrowserActionAdapter.ts";

const SHORTEST = 200;

/** A page can be of any length. The longest answers lose their middle, so that no outcome of the batch is missing. */
export function fitOutcomes(result: BrowserActionResult, limit: number): BrowserActionResult {
  let fitting = result;
  for (let longest = limit; resultText(fitting).length > limit && longest > SHORTEST; longest *= 0.8) {
    const results = result.results.map((outcome) => {
      const text = outcome.data === undefined ? "" : resultText(outcome.data);
      return text.length > longest ? { ...outcome, data: cutMiddle(text, Math.floor(longest)) } : outcome;
    });
    fitting = { ...result, results };
  }
  return fitting;
}
