import type { AssistantMessage } from "../models/types.ts";

/** What models write where they mean to call a tool. */
const WRITTEN_CALL =
  /<\W{0,2}(?:tool_calls?|function_calls?|tool_use|tool_code|invoke|function=)|\[TOOL_CALLS?\]|"(?:name|tool|function)"\s*:\s*"[\w.-]+"\s*,\s*"(?:arguments|parameters|args|input)"\s*:/i;

/** A longer answer has said something, and may be a draft in which the user announces his own work. */
const LONGEST_ANNOUNCEMENT = 200;

const ANNOUNCEMENTS = [
  /(?:我|让我|下面|接下来)[^，,]{0,4}(?:这就|马上|立即|立刻|现在就?|先|来)(?:[为帮给]|去|来|开始|查|检|看|读|打开|搜|找|分析|整理|生成|创建|写|发|更新|修改|处理|准备)|让我[查检看读搜找]|请?稍[等候]|^正在/,
  /\b(?:I['’]ll|I will|I['’]m (?:now )?going to|I am going to|let me|I['’]m now|I am now)(?: (?:now|first|just|quickly|go ahead and))* (?:send|writ|check|look|read|search|find|creat|updat|prepar|open|run|draft|add|chang|fix|start|get|fetch|generat|edit|reply|sav|do)|\b(?:one|just a) moment\b|\bplease wait\b/i,
];

/** Offers, questions, reports and promises for another day end the work rightly. */
const COMPLETE =
  /[?？]|如果|如需|若|要是|只要|一旦|确认|建议|告诉我|告知|给我|提供|以后|之后|下次|每[天周月次]|到时|明天|已|了|您好|尊敬的|\b(?:if|once|when|whenever|after|then|until|unless|as soon as|let me know|tell me|confirm|every|always|from now on|next time|in future|tomorrow|dear|hello)\b/i;

/**
 * Whether an answer without a call only announces one, holds it as text, or says nothing of the calls before it: nothing
 * would follow.
 */
export function leavesWorkUndone({ content, stopReason }: AssistantMessage, hasWorked: boolean): boolean {
  if (stopReason !== "stop" || content.some(({ type }) => type === "toolCall")) return false;
  const text = textOf(content);
  if (!text.trim()) return hasWorked;
  if (WRITTEN_CALL.test(text)) return true;
  if (text.length > LONGEST_ANNOUNCEMENT || COMPLETE.test(text)) return false;
  return text.split(/[。！!\n]|\.\s/).some((each) => ANNOUNCEMENTS.some((form) => form.test(each.trim())));
}

export function holdsWrittenCall({ content, stopReason }: AssistantMessage): boolean {
  return stopReason === "stop" && WRITTEN_CALL.test(textOf(content));
}

function textOf(content: AssistantMessage["content"]): string {
  return content.flatMap((part) => (part.type === "text" ? part.text : [])).join("");
}
