import { Eye } from "lucide-react";
import { useMemo, useState } from "react";
import type { FenceProps } from "../../shell/features/Feature.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { drawnBlockTexts } from "../../shell/i18n/texts/drawnBlocks.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { CollapsibleCodeBlock } from "../code/CollapsibleCodeBlock.tsx";
import { htmlAutoRenderPolicy } from "./HtmlAutoRenderPolicy.ts";
import { htmlWidget } from "./htmlWidget.ts";
import { hasVisibleContent } from "./markup.ts";
import { RenderableCodeBlock } from "./RenderableCodeBlock.tsx";

/** Shows a block of HTML as a live page. HTML that looks incomplete stays code until the user asks for the preview. */
export default function HtmlWidgetBlock({ code, streaming }: FenceProps) {
  const texts = useTexts(drawnBlockTexts);
  const [isAskedFor, setAskedFor] = useState(false);
  const isRenderable = useMemo(
    () => (streaming ? hasVisibleContent(code) : htmlAutoRenderPolicy.evaluate(code).autoRender),
    [code, streaming],
  );
  if (isRenderable || isAskedFor) {
    return (
      <RenderableCodeBlock
        code={code}
        renderer={htmlWidget}
        wording={texts.widget}
        deferFinalRender={streaming}
      />
    );
  }
  return (
    <div className="relative">
      <CollapsibleCodeBlock code={code} language="html" />
      <Button
        variant="outline"
        size="sm"
        className="absolute top-2 right-2"
        onClick={() => setAskedFor(true)}
      >
        <Eye size={14} />
        {texts.viewPreview}
      </Button>
    </div>
  );
}
