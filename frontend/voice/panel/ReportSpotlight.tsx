/*
 * Opens a dialog that fills the window and hands its body to a WidgetFrame, which an effect
 * creates and removes. If the stage element, the title or the code changes, the old frame is
 * removed before a new one is built. The collapse button, the dialog's own closing and the frame's
 * Escape callback all end in onClose.
 */
import { Minimize2 } from "lucide-react";
import { Dialog as Primitive } from "radix-ui";
import { useEffect, useEffectEvent, useState } from "react";
import { htmlWidget } from "../../messages/drawn/htmlWidget.ts";
import { WidgetFrame } from "../../messages/drawn/WidgetFrame.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogFrame } from "../../shell/ui/Dialog.tsx";

/** Shows an answer's HTML report in the whole window. */
export function ReportSpotlight({ code, onClose }: { code: string; onClose: () => void }) {
  const { resultReport, collapseReport } = useTexts(compactPanelTexts).conversation;
  // Held in state and not in a ref, so that the effect runs again once the element exists.
  const [stage, setStage] = useState<HTMLElement | null>(null);
  // Calls the newest onClose without being a dependency: a parent that passes a new function with
  // each render does not rebuild the frame.
  const onEscape = useEffectEvent(onClose);
  useEffect(() => {
    if (!stage) return;
    const frame = new WidgetFrame(stage, { title: resultReport, onEscape: () => onEscape() });
    frame.finalize(htmlWidget.buildFullscreenHtml(code, stage));
    return () => frame.remove();
  }, [stage, resultReport, code]);
  return (
    <DialogFrame open onClose={onClose} className="size-full overflow-hidden">
      <header className="flex items-center justify-between border-border border-b py-3 pr-3 pl-6">
        <Primitive.Title className="font-semibold text-[20px]">{resultReport}</Primitive.Title>
        <Button variant="outline" className="h-10 px-4 text-h3" onClick={onClose}>
          <Minimize2 size={16} />
          {collapseReport}
        </Button>
      </header>
      <div ref={setStage} className="min-h-0 flex-1 *:h-full" />
    </DialogFrame>
  );
}
