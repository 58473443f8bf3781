import { memo } from "react";
import type { ChatConversation, ChatToolCall } from "../../../../shared/conversation.ts";
import type { TodoItem } from "../../../../shared/todos.ts";
import { toolCallsOf } from "../../../messages/group/answerOf.ts";
import { getFriendlyToolName } from "../../../messages/tools/toolNames.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../../shell/i18n/texts/compactPanel.ts";
import type { CompactPanel } from "../CompactPanel.ts";
import { selectCompactSpeechText } from "../compactReply.ts";
import { type CompactRow, compactRows } from "../compactRows.ts";
import { AssistantRow } from "./AssistantRow.tsx";
import { CallDetails } from "./CallDetails.tsx";
import { ThinkingBanner } from "./ThinkingBanner.tsx";
import { UserRow } from "./UserRow.tsx";

const MAX_TOOLS = 4;

interface CompactConversationViewProps {
  panel: CompactPanel;
  conversation: ChatConversation;
  todos: readonly TodoItem[] | undefined;
}

/** The conversation without the parts that are only spoken, and the progress of its current run. */
export function CompactConversationView({ panel, conversation, todos }: CompactConversationViewProps) {
  const rows = compactRows(conversation.messages);
  return rows.map((row) => (
    <Row
      key={row.message.id}
      row={row}
      panel={panel}
      // Only the last row gets what changes during a run, so that the memoised rows above it are not drawn again.
      progress={row === rows.at(-1) ? { status: conversation.status, todos } : undefined}
    />
  ));
}

interface RowProps {
  row: CompactRow;
  panel: CompactPanel;
  progress: { status: ChatConversation["status"]; todos: readonly TodoItem[] | undefined } | undefined;
}

const Row = memo(function Row({ row, panel, progress }: RowProps) {
  const statusText = useStatusText();
  if ("text" in row) return <UserRow text={row.text} timestamp={row.message.timestamp} />;
  const { message, parts } = row;
  const calls = toolCallsOf(message);
  const isRunning = progress?.status === "running";
  const running = isRunning ? calls.findLast((call) => call.isExecuting) : undefined;
  const { htmlBlock, markdown } = parts;
  return (
    <AssistantRow
      timestamp={message.timestamp}
      markdown={markdown}
      isStreaming={message.isStreaming ?? false}
      hasReport={htmlBlock !== undefined}
      details={
        progress && (
          <CallDetails
            statusText={statusText(progress.status, running, markdown !== "" || calls.length > 0)}
            status={progress.status}
            tools={calls.slice(-MAX_TOOLS)}
            todos={progress.todos}
          />
        )
      }
      thinking={
        isRunning && !markdown ? (
          <ThinkingBanner toolName={running && getFriendlyToolName(running.name)} />
        ) : null
      }
      onExpand={() => htmlBlock && panel.openReport(message.id, htmlBlock.code)}
      onSpeak={(text) => panel.readAloud(text)}
      speechText={selectCompactSpeechText(parts)}
    />
  );
});

function useStatusText() {
  const { conversation: texts } = useTexts(compactPanelTexts);
  return (
    status: ChatConversation["status"],
    running: ChatToolCall | undefined,
    hasBegun: boolean,
  ): string => {
    if (status === "error") return texts.statusError;
    if (status !== "running") return texts.statusDone;
    if (running) return texts.statusRunningTool;
    return hasBegun ? texts.statusThinking : texts.statusPreparing;
  };
}
