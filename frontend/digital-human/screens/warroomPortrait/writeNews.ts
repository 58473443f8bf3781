import type { Locale } from "../../../shell/i18n/language.ts";
import { analyzeProgress, judgeBroadcast } from "../../broadcast/summaries/summaries.ts";

/** What is new in the run's log, unless it was said before in other words. */
export async function writeNews(runLog: string, history: string, language: Locale): Promise<string> {
  const candidate = await analyzeProgress(runLog, language);
  if (!candidate || isDuplicateBroadcast(candidate, history)) return "";
  return (await judgeBroadcast(candidate, history)) ? candidate : "";
}

/** Saves the question to the model where the words are the same. */
function isDuplicateBroadcast(candidate: string, history: string): boolean {
  const words = compact(candidate);
  return history.split("\n").some((line) => compact(line).includes(words));
}

const compact = (text: string) => text.toLowerCase().replace(/[\s\p{P}]+/gu, "");
