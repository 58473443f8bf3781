import { cutMiddle, resultText } from "../../agent/tools/BackendToolResultAdapter.ts";
import type { BrowserActionResult } from "./BrowserActionAdapter.ts";

const SHORTEST = 200;

/**
 * Shortens the results of a tool call to `limit`, since a page can be of any length. The longest ones lose their
 * middle, so that every action still has a result.
 */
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
