import { Check, ChevronRight, CircleAlert, CircleCheck, LoaderCircle } from "lucide-react";
import type { ChatConversation, ChatToolCall } from "../../../../shared/conversation.ts";
import type { TodoItem, TodoStatus } from "../../../../shared/todos.ts";
import { getFriendlyToolName } from "../../../messages/tools/toolNames.ts";
import { classNames } from "../../../shell/classNames.ts";
import { format, useTexts } from "../../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../../shell/i18n/texts/compactPanel.ts";

interface CallDetailsProps {
  statusText: string;
  status: ChatConversation["status"];
  tools: readonly ChatToolCall[];
  todos?: readonly TodoItem[];
}

const spinner = <LoaderCircle size={16} className="shrink-0 animate-spin text-accent" />;

const todoLooks: Record<TodoStatus, string> = {
  in_progress: "font-medium text-accent",
  completed: "text-secondary",
  pending: "text-muted",
};

/** What the run is doing, its latest tool calls and its plan. */
export function CallDetails({ statusText, status, tools, todos = [] }: CallDetailsProps) {
  return (
    <div className="flex flex-col gap-2 text-h3 text-secondary">
      <div className="flex flex-wrap items-center gap-2">
        <span role="status" className="flex items-center gap-1.5">
          <StatusIcon status={status} />
          {statusText}
        </span>
        {tools.map((call) => (
          <ToolChip key={call.id} call={call} />
        ))}
      </div>
      {todos.length > 0 && (
        <ol className="flex flex-wrap items-center gap-x-2 gap-y-1">
          {todos.map(({ id, content, status: state }, place) => (
            <li key={id} className={classNames("flex items-center gap-1.5", todoLooks[state])}>
              {place > 0 && <ChevronRight size={14} className="shrink-0 text-muted" />}
              {state === "in_progress" && spinner}
              {state === "completed" && <Check size={16} className="shrink-0 text-success" />}
              {content}
            </li>
          ))}
        </ol>
      )}
    </div>
  );
}

function StatusIcon({ status }: Pick<CallDetailsProps, "status">) {
  if (status === "running") return spinner;
  if (status === "error") return <CircleAlert size={16} className="text-danger" />;
  return <CircleCheck size={16} className="text-success" />;
}

function ToolChip({ call }: { call: ChatToolCall }) {
  const { conversation: texts } = useTexts(compactPanelTexts);
  const { isExecuting, isError, startTime, endTime } = call;
  const name = getFriendlyToolName(call.name);
  const isTimed = !isExecuting && !isError && startTime !== undefined && endTime !== undefined;
  return (
    <span
      className={classNames(
        "flex items-center gap-1.5 rounded-full px-3 py-0.5 text-body",
        isExecuting ? "bg-accent-soft text-accent" : "bg-sunken",
      )}
    >
      {isExecuting && spinner}
      {!isExecuting && isError && <CircleAlert size={14} className="text-danger" />}
      {!isExecuting && !isError && <Check size={14} className="text-success" />}
      {isExecuting ? format(texts.toolRunningPrefix, { name }) : name}
      {isTimed && <span className="text-muted tabular-nums">{formatSeconds(endTime - startTime)}</span>}
    </span>
  );
}

/** Such as "2.5s", and never less than "0.1s". */
export function formatSeconds(milliseconds: number): string {
  return `${Math.max(1, Math.round(milliseconds / 100)) / 10}s`;
}
