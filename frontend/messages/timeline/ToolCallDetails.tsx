/*
 * Draws the opened details of a tool call: its input above, its result below. Both are first made
 * readable: known tools get a sentence instead of JSON, and a result wrapped in JSON is unpacked.
 */
import type { ChatToolCall } from "../../../shared/conversation.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, getI18n, useI18n } from "../../shell/i18n/language.ts";
import { withoutSearchData } from "../sources/searchResults.ts";
import { pickFirstText } from "../tools/toolInput.ts";
import { isConversationTitleTool, isSkillActivationTool, skillNameOf } from "../tools/toolLabels.ts";
import { isDelegateCall } from "./toolTree.ts";

/**
 * Lets a row decide whether it can be opened at all.
 */
export function hasDetails({ input, result }: Pick<ChatToolCall, "input" | "result">): boolean {
  return Object.keys(input).length > 0 || Boolean(result);
}

/** What a call was given and what came back, uncut. */
export function ToolCallDetails({ call }: { call: ChatToolCall }) {
  const { t } = useI18n();
  const { isError } = call;
  const result = shownResult(call.result);
  // The empty string stands for an input not worth a box, either because the call is a delegation
  // or because it has no fields.
  const input = isDelegateCall(call) || Object.keys(call.input).length === 0 ? "" : inputText(call);
  if (!input && !result) return null;
  return (
    <div className="tool-details">
      {input && <pre className="max-h-44">{input}</pre>}
      {result && (
        <pre className={classNames("max-h-56", isError && "bg-warning-soft")}>
          {isError && !input && (
            <span className="block text-warning">{t.chatExtras.subagent.stateFailed}</span>
          )}
          {result}
        </pre>
      )}
    </div>
  );
}

/** The text of a result. Some tools wrap it in JSON, where it is hard to read. */
function shownResult(result: string | undefined): string | undefined {
  // The prefix is tested literally, including line break and indentation, so only JSON printed in
  // just this form is parsed.
  if (!result?.startsWith('{\n  "content": [')) return result && withoutSearchData(result);
  try {
    const { content } = JSON.parse(result) as { content: { text?: string }[] };
    // Parts with the texts "a" and "b" become two lines. If a lone part has no text, the join is
    // empty and the raw result is shown instead.
    return content.map(({ text }) => text ?? "").join("\n") || result;
  } catch {
    // JSON that was cut short fails to parse and is shown as it came.
    return result;
  }
}

function inputText({ name, input }: ChatToolCall): string {
  const { taskBlock } = getI18n().chatExtras;
  if (isSkillActivationTool(name)) {
    return format(taskBlock.skillDetails, { name: skillNameOf(input) || taskBlock.unnamed });
  }
  // For any other tool this is false, and without a title it is empty; both fall through to the
  // input as indented JSON.
  const title = isConversationTitleTool(name) && pickFirstText(input, ["title"]);
  return title ? format(taskBlock.conversationTitleDetails, { title }) : JSON.stringify(input, null, 2);
}
