import { getLocale } from "../../shell/i18n/language.ts";
import { toolActionTexts } from "../../shell/i18n/texts/toolWords.ts";

/** What a tool does, in the user's language. `leaf` is its name in lower case. Nothing if the name says enough. */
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
