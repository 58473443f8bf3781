import type { MouseEvent } from "react";
import type { FenceProps } from "../../shell/features/Feature.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { drawnBlockTexts } from "../../shell/i18n/texts/drawnBlocks.ts";
import { mermaidDiagram } from "./mermaidDiagram.ts";
import { openWebAddress } from "./openWebAddress.ts";
import { RenderableCodeBlock } from "./RenderableCodeBlock.tsx";

export default function MermaidBlock({ code }: FenceProps) {
  const { diagram } = useTexts(drawnBlockTexts);
  return (
    <div onClickCapture={openLinkOutside}>
      <RenderableCodeBlock code={code} renderer={mermaidDiagram} wording={diagram} />
    </div>
  );
}

/** Opens a diagram's link in the system's browser. In this window, the page would replace the program. */
function openLinkOutside(event: MouseEvent): void {
  const link = (event.target as Element).closest("a");
  if (!link) return;
  event.preventDefault();
  openWebAddress(link.getAttribute("href") ?? link.getAttribute("xlink:href"));
}
