import { Mic } from "lucide-react";
import { useEffect, useState } from "react";
import { format, useTexts } from "../../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../../shell/i18n/texts/compactPanel.ts";

const HINT_INTERVAL_MS = 1800;
const BAR_DELAYS = ["0s", "0.15s", "0.3s"];

/** Stands in the place of an answer until its first words arrive. */
export function ThinkingBanner({ toolName }: { toolName?: string }) {
  const { usingTool, thinking, thinkingHints: hints } = useTexts(compactPanelTexts).conversation;
  const [hint, setHint] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => setHint((last) => (last + 1) % hints.length), HINT_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [hints]);
  return (
    <div className="flex items-center gap-5 py-2">
      <span className="voice-rings relative grid size-12 shrink-0 place-items-center rounded-full bg-accent text-on-accent">
        <Mic size={22} />
      </span>
      <div className="min-w-0">
        <p className="flex items-center gap-2 font-semibold text-[20px] leading-8">
          {toolName ? format(usingTool, { name: toolName }) : thinking}
          <span aria-hidden className="voice-equaliser flex h-4 items-end gap-0.5">
            {BAR_DELAYS.map((animationDelay) => (
              <i key={animationDelay} style={{ animationDelay }} />
            ))}
          </span>
        </p>
        <p className="text-h3 text-secondary">{hints[hint]}</p>
      </div>
    </div>
  );
}
