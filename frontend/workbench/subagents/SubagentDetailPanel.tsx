import { useMemo, useState } from "react";
import type { SubagentRun } from "../../../shared/run.ts";
import type { SubagentTranscript } from "../../../shared/subagentTranscript.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { ChatScopeContext } from "../../messages/chatScope.ts";
import { MarkdownRenderer } from "../../messages/markdown/MarkdownRenderer.tsx";
import { RUN_LOOKS } from "../../messages/subagents/ProjectedRunRow.tsx";
import { isAtWork } from "../../messages/subagents/subagentActivity.ts";
import { useSubagentInspectorStore } from "../../messages/subagents/subagentInspectorStore.ts";
import { TaskBlock } from "../../messages/timeline/TaskBlock.tsx";
import { TimelineIcon } from "../../messages/timeline/TimelineIcon.tsx";
import { format, useI18n } from "../../shell/i18n/language.ts";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { findRun } from "./findRun.ts";
import { SubagentTranscriptAdapter } from "./SubagentTranscriptAdapter.ts";
import { useSubagentTranscript } from "./useSubagentTranscript.ts";

/** A task of up to this many characters is shown whole. */
const SHORT_TASK = 280;

const nothingYet: SubagentTranscript = { path: "", events: [], truncated: false };

/** The run of one subagent: its task, what it did and what it answered. */
export default function SubagentDetailPanel() {
  const selection = useSubagentInspectorStore((state) => state.selection);
  const run = useChatStore((state) => findRun(state, selection));
  if (!selection || !run) return null;
  return <RunView key={selection.runKey} conversationId={selection.conversationId} run={run} />;
}

function RunView({ conversationId, run }: { conversationId: string; run: SubagentRun }) {
  const { t } = useI18n();
  const { panel } = t.shellExtras;
  const { transcript = nothingYet, loading, error } = useSubagentTranscript(conversationId, run);
  const adapted = useMemo(() => SubagentTranscriptAdapter.adapt(transcript, run), [transcript, run]);
  const workspacePath = useChatStore(
    ({ conversationIndex }) => conversationIndex.get(conversationId)?.workspacePath ?? null,
  );
  const outputsRev = useChatStore((state) => state.outputsRev[conversationId] ?? 0);
  const scope = useMemo(
    () => ({ conversationId, workspacePath, outputsRev }),
    [conversationId, workspacePath, outputsRev],
  );
  const isActive = isAtWork(run);
  const isEmpty = transcript.events.length === 0;
  const { icon, word } = RUN_LOOKS[run.status];
  return (
    <ChatScopeContext value={scope}>
      <section aria-label={run.agent} className="flex min-h-0 flex-1 flex-col">
        <header className="workbench-header gap-2 pr-3">
          <TimelineIcon name={icon} />
          <h2 className="truncate font-medium text-list">{run.agent}</h2>
          <span className="shrink-0 text-muted text-note">{t.chatExtras.subagent[word]}</span>
          {adapted.model && (
            <span className="ml-auto truncate pl-3 text-muted text-note">
              {isActive ? format(panel.subagentUsingModel, { model: adapted.model }) : adapted.model}
            </span>
          )}
        </header>
        <div className="overlay-scroll min-h-0 flex-1 overflow-y-auto">
          <div className="mx-auto flex max-w-190 select-text flex-col gap-4 p-4">
            {run.task && <Task text={run.task} />}
            {run.status === "stopped" && <Note>{panel.subagentStopped}</Note>}
            {transcript.truncated && <Note>{panel.subagentEarlierOmitted}</Note>}
            {loading && !isActive ? (
              <LoadingState />
            ) : isEmpty && !isActive ? (
              <Note>{panel.subagentNoTranscript}</Note>
            ) : (
              <TaskBlock
                isActive={isActive}
                startedAt={adapted.startedAt}
                endedAt={adapted.endedAt}
                parts={adapted.timelineParts}
                toolCalls={adapted.toolCalls}
                isAnswering={adapted.finalText !== undefined}
                startsOpen
              />
            )}
            {isEmpty && isActive && <Note>{panel.subagentWaitingFirstEvent}</Note>}
            {adapted.finalText && <MarkdownRenderer content={adapted.finalText} />}
            {transcript.warning && <Note>{transcript.warning}</Note>}
            {(error ?? run.error) && (
              <p role="alert" className="break-words text-danger text-note">
                {error ?? run.error}
              </p>
            )}
          </div>
        </div>
      </section>
    </ChatScopeContext>
  );
}

function Task({ text }: { text: string }) {
  const { panel } = useI18n().t.shellExtras;
  const [isWhole, setWhole] = useState(text.length <= SHORT_TASK);
  return (
    <div className="rounded-card bg-sunken px-3.5 py-3">
      <h3 className="mb-1 font-medium text-note text-secondary">{panel.subagentDelegatedTask}</h3>
      <p className={isWhole ? "whitespace-pre-wrap break-words" : "line-clamp-4 break-words"}>{text}</p>
      {!isWhole && (
        <button
          type="button"
          className="mt-1 text-accent text-note hover:underline"
          onClick={() => setWhole(true)}
        >
          {panel.subagentShowFullTask}
        </button>
      )}
    </div>
  );
}

function Note({ children }: { children: string }) {
  return <p className="text-muted text-note">{children}</p>;
}
