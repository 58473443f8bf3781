import type { Locale } from "../../../shell/i18n/language.ts";
import { analyzeProgress, judgeBroadcast } from "../../broadcast/summaries/summaries.ts";

/** Says what is new in a run's log. Gives no text if it was said before, even in other words. */
export async function writeNews(runLog: string, history: string, language: Locale): Promise<string> {
  const candidate = await analyzeProgress(runLog, language);
  if (!candidate || isDuplicateBroadcast(candidate, history)) return "";
  return (await judgeBroadcast(candidate, history)) ? candidate : "";
}

/** Finds lines that repeat the same words, so that the model need not be asked about them. */
function isDuplicateBroadcast(candidate: string, history: string): boolean {
  const words = compact(candidate);
  return history.split("\n").some((line) => compact(line).includes(words));
}

const compact = (text: string) => text.toLowerCase().replace(/[\s\p{P}]+/gu, "");
