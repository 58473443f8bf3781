import type { ChatAssistantMessage } from "../../../../shared/conversation.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import { partsOf } from "../../answers/partsOf.ts";

/** What the agent says on its way. The code of the page that it writes is no reading. */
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
