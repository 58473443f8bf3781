import { useEffect, useRef } from "react";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";

const SHOWN_MS = { completed: 3_000, error: 10_000 };

interface StatusIndicatorProps {
  status: keyof typeof SHOWN_MS;
  /** Called when the dot has been shown for long enough. */
  onComplete: () => void;
}

/** A dot in a conversation's row that says how its run has ended. */
export function StatusIndicator({ status, onComplete }: StatusIndicatorProps) {
  const { t } = useI18n();
  const complete = useRef(onComplete);
  complete.current = onComplete;
  useEffect(() => {
    const timer = setTimeout(() => complete.current(), SHOWN_MS[status]);
    return () => clearTimeout(timer);
  }, [status]);
  const { conversationCompleted, conversationNeedsAttention } = t.shellExtras.sidebar;
  const label = status === "completed" ? conversationCompleted : conversationNeedsAttention;
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={classNames("size-1.75 rounded-full", status === "completed" ? "bg-success" : "bg-danger")}
    />
  );
}
