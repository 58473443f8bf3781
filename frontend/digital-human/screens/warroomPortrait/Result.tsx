import { MarkdownRenderer } from "../../../messages/markdown/MarkdownRenderer.tsx";
import { HtmlResultFrame } from "./HtmlResultFrame.tsx";

const HTML_BLOCK = /```html\b([\s\S]*?)```/i;

/** A page in the answer is all of it that is shown. */
export function Result({ answer }: { answer: string }) {
  const html = HTML_BLOCK.exec(answer)?.[1]?.trim();
  if (html) return <HtmlResultFrame html={html} />;
  return (
    <div className="presented-markdown">
      <MarkdownRenderer content={answer} />
    </div>
  );
}
