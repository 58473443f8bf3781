/*
 * Draws one stretch of the model's thinking in one of two forms. While it is being written, a
 * marquee shows its last line; afterwards a closed row shows a one-line digest and opens to the
 * full text.
 */
import { memo } from "react";
import type { TimelineTextPart } from "../../../shared/conversation.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { compactOneLine } from "../tools/toolInput.ts";
import { DisclosureRow } from "./DisclosureRow.tsx";
import { StreamingMarquee } from "./StreamingMarquee.tsx";
import { TimelineIcon } from "./TimelineIcon.tsx";

interface ThinkingRowProps {
  part: TimelineTextPart;
  /** The turn is running. */
  isActive: boolean;
}

/** What the model thinks: its latest line while it is thinking, and later all of it after a click. */
export const ThinkingRow = memo(function ThinkingRow({ part, isActive }: ThinkingRowProps) {
  const { t } = useI18n();
  // Both conditions are needed: a part that still says "streaming" after its turn has ended would
  // otherwise shimmer forever.
  if (isActive && part.status === "streaming") {
    return (
      <div className="timeline-row">
        <TimelineIcon name="thinking" />
        <span className="shimmer shrink-0">{t.chatExtras.taskBlock.thinking}</span>
        <StreamingMarquee text={part.content} />
      </div>
    );
  }
  // The full text is passed as a function, which DisclosureRow calls only while the row is open.
  return (
    <DisclosureRow
      icon={<TimelineIcon name="thinking" />}
      details={() => <div className="thinking-text overlay-scroll">{part.content}</div>}
    >
      {t.chat.thinkingProcess}
      <span className="ml-2 text-muted">{compactOneLine(part.content)}</span>
    </DisclosureRow>
  );
});
