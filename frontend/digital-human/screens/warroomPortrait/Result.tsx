import { useRef } from "react";
import { MarkdownRenderer } from "../../../messages/markdown/MarkdownRenderer.tsx";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import "../../answers/answers.css";
import { pageIn } from "../../answers/resultPage.ts";
import { HtmlResultFrame } from "./HtmlResultFrame.tsx";
import { useWheelMomentum } from "./useWheelMomentum.ts";

/** Shows the agent's answer. If the answer contains a page, only the page is shown. */
export function Result({ answer }: { answer: string }) {
  const { dashboard: texts } = useTexts(warroomTexts);
  const area = useRef<HTMLDivElement>(null);
  useWheelMomentum(area);
  const html = pageIn(answer);
  return (
    <section
      aria-label={texts.result}
      className="min-h-0 flex-1 rounded-[28px] border border-border bg-card p-6"
    >
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable with the keyboard. */}
      <div ref={area} tabIndex={0} className="overlay-scroll h-full">
        {html ? (
          <HtmlResultFrame html={html} />
        ) : (
          <div className="presented-markdown">
            <MarkdownRenderer content={answer} />
          </div>
        )}
      </div>
    </section>
  );
}
