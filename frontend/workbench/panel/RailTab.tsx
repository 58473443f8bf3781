import { X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from "react";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { useHasUnsavedWork } from "../preview/unsavedWork.ts";

const MIDDLE_BUTTON = 1;

interface RailTabProps {
  title: string;
  icon: ReactNode;
  isActive: boolean;
  /** Of a tab that shows one. */
  filePath?: string;
  isUnloaded?: boolean;
  onActivate: () => void;
  onClose: () => void;
}

export function RailTab({
  title,
  icon,
  isActive,
  filePath = "",
  isUnloaded,
  onActivate,
  onClose,
}: RailTabProps) {
  const { workbench } = useTexts(workbenchTexts);
  const isDirty = useHasUnsavedWork(filePath);
  const element = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    const strip = element.current?.parentElement;
    if (!isActive || !strip) return;
    // Called at once, and again when the strip shrinks.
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
      className="workbench-tab"
      onClick={({ target }) => ((target as Element).closest("[data-close]") ? onClose() : onActivate())}
      onAuxClick={({ button }) => button === MIDDLE_BUTTON && onClose()}
      onKeyDown={onKeyDown}
    >
      {icon}
      <span className="workbench-tab-title">{title}</span>
      {/* A tab may hold no control of its own; the keyboard closes it with Delete. */}
      <span data-close aria-hidden title={format(workbench.closeTab, { title })}>
        <X size={13} />
      </span>
    </button>
  );
}
