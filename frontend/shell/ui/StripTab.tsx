import { X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from "react";
import "./stripTab.css";

const MIDDLE_BUTTON = 1;

interface StripTabProps {
  title: string;
  icon: ReactNode;
  isActive: boolean;
  isUnloaded?: boolean;
  isDirty?: boolean;
  closeLabel: string;
  /** Has to set the tab's width. */
  className: string;
  onActivate: () => void;
  onClose: () => void;
}

/** A tab with a close button. Its parent element has to be the scrolling "tablist". */
export function StripTab(props: StripTabProps) {
  const { title, icon, isActive, isUnloaded, isDirty, closeLabel, className, onActivate, onClose } = props;
  const element = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    const strip = element.current?.parentElement;
    if (!isActive || !strip) return;
    // Scrolls the active tab into view. The observer calls back at once, and again whenever the strip changes its
    // width.
    const observer = new ResizeObserver(() =>
      element.current?.scrollIntoView({ block: "nearest", inline: "nearest" }),
    );
    observer.observe(strip);
    return () => observer.disconnect();
  }, [isActive]);
  const onKeyDown = ({ key, currentTarget }: KeyboardEvent) => {
    const { previousElementSibling: ArrowLeft, nextElementSibling: ArrowRight } = currentTarget;
    if (key === "Delete") onClose();
    else if (key === "ArrowLeft" || key === "ArrowRight")
      ({ ArrowLeft, ArrowRight })[key]?.closest("button")?.focus();
  };
  return (
    <button
      ref={element}
      type="button"
      role="tab"
      aria-selected={isActive}
      aria-keyshortcuts="Delete"
      tabIndex={isActive ? 0 : -1}
      title={title}
      data-unloaded={isUnloaded || undefined}
      data-dirty={isDirty || undefined}
      className={`strip-tab ${className}`}
      onClick={({ target }) => ((target as Element).closest("[data-close]") ? onClose() : onActivate())}
      onAuxClick={({ button }) => button === MIDDLE_BUTTON && onClose()}
      onKeyDown={onKeyDown}
    >
      {icon}
      <span className="strip-tab-title">{title}</span>
      {/* The close button is no `<button>`, since the tab itself is one. On the keyboard, Delete closes the tab. */}
      <span data-close aria-hidden title={closeLabel}>
        <X size={13} />
      </span>
    </button>
  );
}
