import { useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { classNames } from "../../shell/classNames.ts";
import type { ConversationOverviewItem } from "./ConversationOverviewProjector.ts";

const PREVIEW_GAP_PX = 10;
const PREVIEW_MARGIN_PX = 12;

export interface OverviewPreviewAnchor {
  id: string;
  /** `top` is the middle of the marker, `railRight` its right end, both measured from the window's edges. */
  top: number;
  railRight: number;
  source: "pointer" | "keyboard";
}

/** Shows the beginning of a turn's question and answer beside its marker. */
export function OverviewPreview({
  item,
  anchor,
}: {
  item: ConversationOverviewItem;
  anchor: OverviewPreviewAnchor;
}) {
  const card = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!card.current) return;
    const { offsetWidth, offsetHeight, style } = card.current;
    const within = (wanted: number, room: number) =>
      Math.max(PREVIEW_MARGIN_PX, Math.min(wanted, room - PREVIEW_MARGIN_PX));
    style.left = `${within(anchor.railRight + PREVIEW_GAP_PX, innerWidth - offsetWidth)}px`;
    style.top = `${within(anchor.top - offsetHeight / 2, innerHeight - offsetHeight)}px`;
  });
  return createPortal(
    <div ref={card} aria-hidden data-overview-preview className="overview-preview">
      {item.prompt && <p className="line-clamp-2 font-medium">{item.prompt}</p>}
      {item.response && (
        <p className={classNames("line-clamp-5 whitespace-pre-line", item.prompt && "mt-1 text-muted")}>
          {item.response}
        </p>
      )}
    </div>,
    document.body,
  );
}
