import { format, getI18n } from "../../shell/i18n/language.ts";
import type { ToolInput } from "./toolInput.ts";

type Step = "open" | "fill" | "click" | "upload" | "download" | "save" | "look";

/** Which step each browser action counts as. The first pattern that fits decides. */
const stepsOfActions: [RegExp, Step][] = [
  [/^(open|navigate|tab_new)$/, "open"],
  [/^(fill|type|select|check|uncheck)$/, "fill"],
  [/^(click|dblclick|press|keyboard|drag)$/, "click"],
  [/^upload$/, "upload"],
  [/^(download|wait_for_download)$/, "download"],
  [/^(screenshot|pdf)$/, "save"],
];

/** What a call does in the browser, in a few words: which pages it opens, and what kinds of work it does there. */
export function browserSteps(input: ToolInput): string {
  const { steps, separator } = getI18n().chatExtras.tool.browser;
  const actions = Array.isArray(input?.actions) ? input.actions : [input];
  const words = actions.flatMap((each) => {
    const { action, subaction, url } = Object(each);
    // Actions such as "getbytext" name what is done with the element in `subaction`.
    const name = String(subaction ?? action ?? "").toLowerCase();
    if (name.startsWith("wait") && name !== "wait_for_download") return [];
    const step = stepsOfActions.find(([pattern]) => pattern.test(name))?.[1] ?? "look";
    return format(steps[step], { site: URL.parse(String(url))?.host ?? "" }).trim();
  });
  return [...new Set(words.length > 0 ? words : [steps.look])].join(separator);
}
