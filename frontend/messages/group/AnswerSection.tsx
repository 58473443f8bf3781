import { memo, useCallback, useMemo, useState } from "react";
import type { ChatAssistantMessage, ChatToolCall } from "../../../shared/conversation.ts";
import { withoutExplanation } from "../../conversations/messages/loadedMessages.ts";
import { useAnswerDelays } from "../../run/stream/answerDelays.ts";
import { RunNotice } from "../bubble/RunNotice.tsx";
import type { FileMentionResolver } from "../files/fileMentions.ts";
import { MarkdownRenderer } from "../markdown/MarkdownRenderer.tsx";
import { SourcesSection } from "../sources/SourcesSection.tsx";
import { searchResultsOf, splitSources } from "../sources/searchResults.ts";
import { TaskBlock } from "../timeline/TaskBlock.tsx";
import { ToolResultImages } from "../tools/ToolResultImages.tsx";
import { answerOf, toolCallsOf } from "./answerOf.ts";
import { useStableList } from "./useStableList.ts";

interface AnswerSectionProps {
  message: ChatAssistantMessage;
  /** When the turn began. What the user adds to a running turn splits it, so this answer may have begun later. */
  startedAt: number;
  fileMentions: FileMentionResolver | undefined;
  /** The tool calls of all answers of the turn. The sources that they found are numbered across all these answers. */
  turnCalls: readonly ChatToolCall[];
  /** How many of `turnCalls` belong to earlier answers. */
  callsBefore: number;
}

/** How the agent worked, and what it answered. */
export const AnswerSection = memo(function AnswerSection({
  message,
  startedAt,
  fileMentions,
  turnCalls,
  callsBefore,
}: AnswerSectionProps) {
  const { isStreaming = false, timestamp, executionDuration, termination } = message;
  const answer = answerOf(message);
  // `RunNotice` shows why a run has failed, so the explanation must not stand in the answer, too.
  const said = withoutExplanation(answer.text, message);
  const delay = useAnswerDelays((delays) => delays[message.id]);
  const work = useStableList(answer.work);
  const toolCalls = useStableList(toolCallsOf(message));
  const { text, sources } = useMemo(
    () => (isStreaming ? { text: said, sources: [] } : splitSources(said)),
    [said, isStreaming],
  );
  const callsSoFar = callsBefore + toolCalls.length;
  const found = useMemo(
    () => (isStreaming ? [] : searchResultsOf(turnCalls.slice(0, callsSoFar))),
    [turnCalls, callsSoFar, isStreaming],
  );
  const results = useStableList(sources.length > 0 ? sources : found);
  const [highlighted, setHighlighted] = useState<{ index: number }>();
  const highlight = useCallback((index: number) => setHighlighted({ index }), []);
  const earlierSeconds = Math.round((timestamp - startedAt) / 1000);
  return (
    <>
      {(isStreaming || work.length > 0 || executionDuration !== undefined) && (
        <TaskBlock
          isActive={isStreaming}
          startedAt={startedAt}
          endedAt={termination?.at}
          durationSeconds={executionDuration === undefined ? undefined : earlierSeconds + executionDuration}
          parts={work}
          toolCalls={toolCalls}
          isAnswering={text !== ""}
          delay={delay}
        />
      )}
      <ToolResultImages toolCalls={toolCalls} answer={text} />
      {text && (
        <MarkdownRenderer
          content={text}
          streaming={isStreaming}
          fileMentions={fileMentions}
          searchResults={results}
          onCitationClick={highlight}
        />
      )}
      {termination && <RunNotice message={message} termination={termination} calls={turnCalls} />}
      <SourcesSection results={results} highlighted={highlighted} />
    </>
  );
});
