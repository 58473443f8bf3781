import { Maximize2, Volume2 } from "lucide-react";
import type { ReactNode } from "react";
import { MarkdownRenderer } from "../../../messages/markdown/MarkdownRenderer.tsx";
import { classNames } from "../../../shell/classNames.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../../shell/i18n/texts/compactPanel.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import figure from "../../figure.svg";
import { toSpeakableText } from "../../speech/spokenText.ts";
import { formatTime } from "./formatTime.ts";

interface AssistantRowProps {
  timestamp: number;
  markdown: string;
  isStreaming: boolean;
  hasReport: boolean;
  details: ReactNode;
  thinking: ReactNode;
  onExpand: () => void;
  onSpeak: (text: string) => void;
  speechText: string;
}

export function AssistantRow({
  timestamp,
  markdown,
  isStreaming,
  hasReport,
  details,
  thinking,
  onExpand,
  onSpeak,
  speechText,
}: AssistantRowProps) {
  const { conversation: texts } = useTexts(compactPanelTexts);
  return (
    <div className="flex items-start gap-3">
      <img src={figure} alt="TAVO" className="mt-1 size-11 shrink-0" />
      <article
        className={classNames(
          "flex min-w-0 flex-1 flex-col gap-4 rounded-[18px] border bg-card px-5 py-4 transition-colors duration-220",
          isStreaming || thinking ? "border-accent/60" : "border-border",
        )}
      >
        {details}
        {markdown && (
          <div className="voice-markdown">
            <MarkdownRenderer content={markdown} streaming={isStreaming} />
          </div>
        )}
        {thinking}
        <footer className="flex min-h-9 items-center gap-2">
          {!isStreaming && speechText && (
            <Button variant="outline" className="h-9" onClick={() => onSpeak(toSpeakableText(speechText))}>
              <Volume2 size={16} />
              {texts.speak}
            </Button>
          )}
          {!isStreaming && hasReport && (
            <Button variant="outline" className="h-9" onClick={onExpand}>
              <Maximize2 size={16} />
              {texts.expandReport}
            </Button>
          )}
          <time className="ml-auto text-body text-muted tabular-nums">{formatTime(timestamp)}</time>
        </footer>
      </article>
    </div>
  );
}
