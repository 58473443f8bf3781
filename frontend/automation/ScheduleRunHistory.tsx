import { MessageSquareText } from "lucide-react";
import type { ScheduledTaskRun } from "../../shared/schedule.ts";
import { openConversation } from "../chat/openConversation.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { useTexts } from "../shell/i18n/language.ts";
import { scheduleTexts } from "../shell/i18n/texts/schedule.ts";
import { IconButton } from "../shell/ui/IconButton.tsx";
import { formatDateTime } from "./describeSchedule.ts";
import { StateDot } from "./StateDot.tsx";

const LONGEST_ERROR = 30;

export function ScheduleRunHistory({ runs }: { runs: readonly ScheduledTaskRun[] }) {
  const texts = useTexts(scheduleTexts);
  if (runs.length === 0) return <p className="text-list text-muted">{texts.noRuns}</p>;
  return (
    <ol className="divide-y divide-border">
      {runs.map((run) => (
        <RunLine key={run.id} run={run} />
      ))}
    </ol>
  );
}

function RunLine({ run }: { run: ScheduledTaskRun }) {
  const texts = useTexts(scheduleTexts);
  const { conversationId, startedAt, completedAt, status, error } = run;
  const hasConversation = useChatStore(({ conversationIndex }) => conversationIndex.has(conversationId));
  const labels = {
    running: texts.runStatusRunning,
    completed: error ? texts.outputPushFailed : texts.runStatusCompleted,
    error: error ? shortened(error) : texts.runStatusError,
  };
  return (
    <li className="flex gap-2 py-2">
      <StateDot state={status} className="mt-1.5" />
      <div className="min-w-0 flex-1 text-list tabular-nums">
        <p className="flex flex-wrap gap-x-2">
          {`${texts.startedAtLabel} ${formatDateTime(startedAt)}`}
          <span
            title={error}
            className={error || status === "error" ? "wrap-anywhere min-w-0 text-danger" : "text-muted"}
          >
            {labels[status]}
          </span>
        </p>
        {completedAt !== undefined && (
          <p className="text-muted text-note">{`${texts.completedAtLabel} ${formatDateTime(completedAt)}`}</p>
        )}
      </div>
      {hasConversation && (
        <IconButton
          label={texts.viewConversation}
          size="icon-xs"
          onClick={() => openConversation(conversationId)}
        >
          <MessageSquareText size={14} />
        </IconButton>
      )}
    </li>
  );
}

function shortened(error: string): string {
  return error.length > LONGEST_ERROR ? `${error.slice(0, LONGEST_ERROR)}…` : error;
}
