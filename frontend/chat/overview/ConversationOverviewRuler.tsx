import { type KeyboardEvent, memo, type RefObject, useEffect, useMemo, useRef, useState } from "react";
import { useI18n } from "../../shell/i18n/language.ts";
import type { ConversationOverviewItem } from "./ConversationOverviewProjector.ts";
import { HIDDEN_RAIL, presentationFor } from "./markerLayout.ts";
import { OverviewPreview, type OverviewPreviewAnchor } from "./OverviewPreview.tsx";
import { RailTracker } from "./RailTracker.ts";

const LABEL_LENGTH = 80;

interface ConversationOverviewRulerProps {
  viewportRef: RefObject<HTMLElement | null>;
  contentRef: RefObject<HTMLElement | null>;
  items: readonly ConversationOverviewItem[];
  /** Height that stays free below the rail. */
  bottomInset: number;
  /** Called before the list jumps to a turn. */
  onNavigate: () => void;
}

/** A marker for each turn, in the margin of the message list. */
export function ConversationOverviewRuler({
  viewportRef,
  contentRef,
  items,
  bottomInset,
  onNavigate,
}: ConversationOverviewRulerProps) {
  const { t } = useI18n();
  const railRef = useRef<HTMLElement>(null);
  const tracker = useRef<RailTracker>(undefined);
  const [{ markers, activeId, markerHeight }, setRail] = useState(HIDDEN_RAIL);
  const [anchor, setAnchor] = useState<OverviewPreviewAnchor>();
  const itemsById = useMemo(() => new Map(items.map((item) => [item.id, item])), [items]);
  const ids = useMemo(() => items.map(({ id }) => id).join("\n"), [items]);

  useEffect(() => {
    const [viewport, content, rail] = [viewportRef.current, contentRef.current, railRef.current];
    if (!viewport || !content || !rail) return;
    const closePreview = () => setAnchor(undefined);
    viewport.addEventListener("scroll", closePreview, { passive: true });
    tracker.current = new RailTracker({ viewport, content, rail }, setRail);
    return () => {
      viewport.removeEventListener("scroll", closePreview);
      tracker.current?.stop();
    };
  }, [viewportRef, contentRef]);
  useEffect(() => tracker.current?.setTurns(ids.split("\n")), [ids]);

  const openPreview = (target: EventTarget, source: OverviewPreviewAnchor["source"]) => {
    const marker = markerAt(target);
    if (!marker) return;
    const { top, height, right } = marker.element.getBoundingClientRect();
    setAnchor({ id: marker.id, top: top + height / 2, railRight: right, source });
  };
  const jump = (target: EventTarget) => {
    const marker = markerAt(target);
    if (!marker) return;
    onNavigate();
    tracker.current?.jumpTo(marker.id);
  };

  const activeIndex = markers.findIndex(({ id }) => id === activeId);
  const emphasisIndex = markers.findIndex(({ id }) => id === anchor?.id);
  const previewed = anchor && itemsById.get(anchor.id);
  return (
    <>
      <nav
        ref={railRef}
        data-overview-ruler
        aria-label={t.chat.overviewRulerLabel}
        aria-hidden={markers.length === 0}
        className="overview-rail"
        style={{ bottom: bottomInset }}
        onPointerOver={({ target }) => openPreview(target, "pointer")}
        onPointerLeave={() => setAnchor((open) => (open?.source === "keyboard" ? open : undefined))}
        onFocus={({ target }) =>
          openPreview(target, target.matches(":focus-visible") ? "keyboard" : "pointer")
        }
        onBlur={() => setAnchor(undefined)}
        onClick={({ target }) => jump(target)}
        onKeyDown={moveFocus}
        // The ruler lies over the list, not in it, so it has to pass on the scrolling of the mouse wheel.
        onWheel={({ deltaY }) => viewportRef.current?.scrollBy({ top: deltaY })}
      >
        {markers.map(({ id, placeId, top }, index) => {
          const item = itemsById.get(id);
          return (
            item && (
              <Marker
                // When there are more turns than markers, one place shows different turns as the reader scrolls. With
                // the place as its `key`, the marker there keeps the focus.
                key={placeId}
                item={item}
                top={top}
                height={markerHeight}
                isActive={index === activeIndex}
                {...presentationFor(index, emphasisIndex, activeIndex)}
              />
            )
          );
        })}
      </nav>
      {previewed && <OverviewPreview item={previewed} anchor={anchor} />}
    </>
  );
}

interface MarkerProps extends ReturnType<typeof presentationFor> {
  item: ConversationOverviewItem;
  top: number;
  height: number;
  isActive: boolean;
}

const Marker = memo(function Marker({ item, top, height, isActive, width, opacity }: MarkerProps) {
  const { chat } = useI18n().t;
  const kind = item.kind === "prompt" ? chat.overviewRulerPromptLabel : chat.overviewRulerResponseLabel;
  const text = (item.prompt || item.response).slice(0, LABEL_LENGTH);
  return (
    <button
      type="button"
      data-overview-marker={item.id}
      aria-label={text ? `${kind}: ${text}` : kind}
      aria-current={isActive || undefined}
      tabIndex={isActive ? 0 : -1}
      style={{ top: `${top * 100}%`, height }}
    >
      <span style={{ width, opacity }} />
    </button>
  );
});

function markerAt(target: EventTarget): { element: HTMLElement; id: string } | undefined {
  const element = (target as Element).closest<HTMLElement>("[data-overview-marker]");
  const id = element?.dataset.overviewMarker;
  return element && id ? { element, id } : undefined;
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const buttons = [...event.currentTarget.querySelectorAll("button")];
  const place = buttons.indexOf(event.target as HTMLButtonElement);
  const [previous, next] = [place - 1, (place + 1) % buttons.length];
  const wanted = {
    ArrowUp: previous,
    ArrowLeft: previous,
    ArrowDown: next,
    ArrowRight: next,
    Home: 0,
    End: -1,
  }[event.key];
  if (wanted === undefined) return;
  event.preventDefault();
  buttons.at(wanted)?.focus();
}
