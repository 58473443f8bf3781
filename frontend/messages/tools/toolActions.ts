import { getLocale } from "../../shell/i18n/language.ts";
import { toolActionTexts } from "../../shell/i18n/texts/toolWords.ts";

/**
 * Says in the user's language what a tool does. `leaf` is the tool's own name in lower case. Nothing for a tool whose
 * name says enough.
 */
export function toolActionText(
  leaf: string,
  input?: { action?: unknown },
  chinese = getLocale() === "zh-CN",
): string | undefined {
  const ofAction = `${leaf} ${input?.action}`;
  const texts = toolActionTexts[chinese ? "zh-CN" : "en-US"];
  const key = [ofAction, leaf].find((each) => Object.hasOwn(texts, each)) ?? "";
  return texts[key];
}
