import { Dialog as Primitive } from "radix-ui";
import { useEffect, useEffectEvent, useState } from "react";
import { DialogCloseButton, DialogFrame } from "../../shell/ui/Dialog.tsx";
import { WidgetFrame } from "./WidgetFrame.ts";

interface FullScreenDrawingProps {
  title: string;
  /** A whole HTML document. */
  html: string;
  onClose: () => void;
}

export function FullScreenDrawing({ title, html, onClose }: FullScreenDrawingProps) {
  const [stage, setStage] = useState<HTMLElement | null>(null);
  const onEscape = useEffectEvent(onClose);
  useEffect(() => {
    if (!stage) return;
    const frame = new WidgetFrame(stage, { title, onEscape: () => onEscape() });
    frame.finalize(html);
    return () => frame.remove();
  }, [stage, title, html]);
  return (
    <DialogFrame open onClose={onClose} className="size-full overflow-hidden">
      <header className="flex items-center justify-between border-border border-b py-1.5 pr-2 pl-4">
        <Primitive.Title className="font-medium text-list text-secondary">{title}</Primitive.Title>
        <DialogCloseButton />
      </header>
      <div ref={setStage} className="min-h-0 flex-1 *:h-full" />
    </DialogFrame>
  );
}
