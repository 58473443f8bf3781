import { ChevronRight } from "lucide-react";
import { memo, useMemo, useState } from "react";
import type { ChatToolCall, TimelinePart } from "../../../shared/conversation.ts";
import type { AnswerDelay } from "../../run/stream/answerDelays.ts";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { TimelineContent } from "./TimelineContent.tsx";
import { TimelineIcon } from "./TimelineIcon.tsx";
import { buildTimelineItems } from "./timelineItems.ts";
import { WorkDurationLabel } from "./WorkDurationLabel.tsx";
import type { WorkTime } from "./workDuration.ts";

interface TaskBlockProps extends WorkTime {
  /** What the turn did before and beside its answer, which is drawn below the block. */
  parts: readonly TimelinePart[];
  toolCalls: readonly ChatToolCall[];
  isAnswering: boolean;
  delay?: AnswerDelay;
  /** Set by views that are about the agent's work more than about its answer. */
  startsOpen?: boolean;
}

/** How long a turn has worked, and at what. Open while it runs; closes by itself at the end. */
export const TaskBlock = memo(function TaskBlock({
  parts,
  toolCalls,
  isAnswering,
  delay,
  startsOpen = false,
  ...time
}: TaskBlockProps) {
  const { t } = useI18n();
  const { isActive, durationSeconds } = time;
  // The program was closed or crashed during the turn. There is no answer, so the work is shown at once.
  const wasCutOff = durationSeconds === undefined && !isAnswering;
  const [choice, setChoice] = useState<{ isActive: boolean; isOpen: boolean }>();
  // The user's choice holds until the turn starts or ends.
  const isOpen = choice?.isActive === isActive ? choice.isOpen : isActive || wasCutOff || startsOpen;
  const callsById = useMemo(() => new Map(toolCalls.map((call) => [call.id, call])), [toolCalls]);
  const items = buildTimelineItems(parts, callsById);
  const hasRows = items.length > 0;
  const hasFailed = toolCalls.some((call) => call.isError);
  return (
    <div className="task-block">
      <button
        type="button"
        disabled={!hasRows}
        aria-expanded={isOpen}
        className={classNames("task-header", hasFailed && "text-warning")}
        onClick={() => setChoice({ isActive, isOpen: !isOpen })}
      >
        <WorkDurationLabel {...time} />
        {hasRows && (
          <ChevronRight size={14} className={classNames("transition-transform", isOpen && "rotate-90")} />
        )}
      </button>
      {isOpen && hasRows && (
        <div className={classNames("task-body", !isActive && "is-finished")}>
          <TimelineContent
            items={items}
            toolCalls={callsById}
            isActive={isActive}
            isAnswering={isAnswering}
          />
        </div>
      )}
      {isActive && (delay || (!hasRows && !isAnswering)) && (
        <div className="task-body" aria-live="polite">
          <div className="timeline-row">
            <TimelineIcon name="thinking" />
            <span className="shimmer">{t.chatExtras.taskBlock[delay ?? "thinking"]}</span>
          </div>
        </div>
      )}
    </div>
  );
});
