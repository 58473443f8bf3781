import { Presentation } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import type { DocumentViewerProps } from "./DocumentViewer.ts";
import { PptxPreviewSession } from "./PptxPreviewSession.ts";
import { ViewerLoading } from "./ViewerLoading.tsx";
import { ViewerNotice } from "./ViewerNotice.tsx";

const log = createLogger("PptxPreview");

interface PptxPreviewProps extends DocumentViewerProps {
  /** Called with the number of slides, and with 0 while the presentation is read or when that fails. */
  onSlideCountChange?: (count: number) => void;
}

/** A presentation as a list of its slides. */
export default function PptxPreview({ filePath, onSlideCountChange }: PptxPreviewProps) {
  const { pptxPreviewUnavailable, openWithPowerPoint } = useTexts(panelTexts);
  const slides = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const [state, setState] = useState<"loading" | "shown" | { failure: string }>("loading");

  useEffect(() => {
    if (!slides.current || !scroller.current) return;
    onSlideCountChange?.(0);
    const session = new PptxPreviewSession(slides.current, scroller.current, {
      onReady(count) {
        setState("shown");
        onSlideCountChange?.(count);
      },
      onError(error) {
        log.error("Failed to render:", error);
        setState({ failure: failureText(error) });
        onSlideCountChange?.(0);
      },
    });
    void session.open(filePath);
    return () => session.dispose();
  }, [filePath, onSlideCountChange]);

  if (typeof state === "object") {
    return (
      <ViewerNotice
        icon={Presentation}
        filePath={filePath}
        title={pptxPreviewUnavailable}
        detail={state.failure}
        openLabel={openWithPowerPoint}
      />
    );
  }
  return (
    <div className="document-frame relative size-full">
      <div ref={scroller} className="size-full overflow-y-auto p-4">
        <div ref={slides} className="mx-auto min-h-full max-w-320" />
      </div>
      {state === "loading" && <ViewerLoading />}
    </div>
  );
}
