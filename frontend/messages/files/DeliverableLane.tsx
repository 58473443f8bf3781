import { useEffect, useRef, useState } from "react";
import { useI18n } from "../../shell/i18n/language.ts";
import { FileAttachment } from "./FileAttachment.tsx";
import type { Deliverable } from "./turnDeliverables.ts";

const WIDE_MAX_VISIBLE_DELIVERABLES = 4;
const NARROW_MAX_VISIBLE_DELIVERABLES = 2;
const NARROW_DELIVERABLE_LANE_WIDTH = 480;

/** The files that a turn made. Without room for all, only the newest are shown until the user asks for the others. */
export function DeliverableLane({ files }: { files: readonly Deliverable[] }) {
  const { t, format } = useI18n();
  const lane = useRef<HTMLDivElement>(null);
  const [isNarrow, setIsNarrow] = useState(false);
  const [isExpanded, setIsExpanded] = useState(false);
  const canOverflow = files.length > NARROW_MAX_VISIBLE_DELIVERABLES;

  useEffect(() => {
    if (!lane.current || !canOverflow) return;
    const observer = new ResizeObserver(([entry]) =>
      setIsNarrow((entry?.contentRect.width ?? 0) < NARROW_DELIVERABLE_LANE_WIDTH),
    );
    observer.observe(lane.current);
    return () => observer.disconnect();
  }, [canOverflow]);

  const limit = isNarrow ? NARROW_MAX_VISIBLE_DELIVERABLES : WIDE_MAX_VISIBLE_DELIVERABLES;
  const hidden = files.length - limit;
  const { moreDeliverables, collapse } = t.chatExtras.attachments;
  return (
    <div ref={lane} className="flex flex-wrap items-center gap-2">
      {(isExpanded ? files : files.slice(-limit)).map((file) => (
        <FileAttachment key={file.path} {...file} />
      ))}
      {hidden > 0 && (
        <button
          type="button"
          aria-expanded={isExpanded}
          className="lane-button"
          onClick={() => setIsExpanded(!isExpanded)}
        >
          {isExpanded ? collapse : format(moreDeliverables, { count: hidden })}
        </button>
      )}
    </div>
  );
}
