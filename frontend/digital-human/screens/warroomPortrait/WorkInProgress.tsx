import type { ChatAssistantMessage } from "../../../../shared/conversation.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import { partsOf } from "../../answers/partsOf.ts";

/** Shows what the agent last said while working. If that is the code of a page, a short notice is shown instead. */
export function WorkInProgress({ answer }: { answer: ChatAssistantMessage }) {
  const { dashboard: texts } = useTexts(warroomTexts);
  const remark = partsOf(answer).remarks.at(-1)?.content.trim() ?? "";
  if (!remark) return null;
  const isPage = remark.includes("```");
  return (
    <p className="line-clamp-[12] whitespace-pre-wrap px-2 text-[28px] text-secondary leading-relaxed">
      {isPage ? texts.loadingPage : remark}
    </p>
  );
}
