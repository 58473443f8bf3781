/*
 * Prepares the stored messages of a chat for a model, in a form that does not depend on the
 * provider. `normalizeMessages` goes through the messages once and makes at most one turn of each.
 * User content becomes blocks, and an answer becomes text with its tool calls and their results.
 * Where the model cannot see images, notices take their place, so that it learns that something
 * was there. Empty turns are dropped or filled, as the caller chooses.
 */
import type {
  ChatAssistantMessage,
  ChatMessage,
  ChatToolCallContext,
  ContentBlock,
} from "../../../shared/conversation.ts";
import type { ResponsesReasoningItem } from "../../../shared/run.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";

interface Attachment {
  mediaType: string;
  /** Base64. */
  data: string;
}

export type UserBlock =
  { type: "text"; text: string } | ({ type: "image" } & Attachment) | ({ type: "document" } & Attachment);

/**
 * A call together with its outcome. `result` is a string even if the call did not return one.
 */
interface PreparedToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
  result: string;
  resultImages: Attachment[];
  isError: boolean;
}

export interface AssistantTurn {
  role: "assistant";
  text: string;
  thinking?: string;
  toolCalls: PreparedToolCall[];
  reasoningItems?: ResponsesReasoningItem[];
}

export type Turn = { role: "user"; blocks: UserBlock[] } | AssistantTurn;

const NO_RESULT = "[工具调用未返回结果]";
const EMPTY_ANSWER = "[此轮没有回复内容]";
const HIDDEN_SCREENSHOT =
  "[当前模型不支持视觉识别，无法查看截图内容。请使用其他方式获取信息，不要再尝试截图操作。]";

function convertUserContent(content: ChatMessage["content"], supportsVision: boolean): UserBlock[] {
  if (typeof content === "string") return content ? [{ type: "text", text: content }] : [];
  // Keeps the order of the blocks. Hidden images vanish here and are counted below.
  const blocks = content.flatMap((block): UserBlock[] => {
    if (block.type === "text") return [{ type: "text", text: block.text }];
    if (block.type === "image" && !supportsVision) return [];
    return [{ type: block.type, mediaType: block.source.media_type, data: block.source.data }];
  });
  const hidden = supportsVision ? 0 : content.filter((block) => block.type === "image").length;
  // One notice covers all images of the message. It also keeps a message of images alone from
  // becoming empty and being dropped.
  if (hidden > 0) blocks.push({ type: "text", text: hiddenImagesNotice(hidden) });
  return blocks;
}

function hiddenImagesNotice(count: number): string {
  return `[用户上传了${count}张图片，但当前模型不支持图片理解，也无法通过 read_file 等工具间接查看图片。请直接告知用户当前模型不支持图片识别，建议切换到支持视觉的模型。]`;
}

/** The chat's messages as they are sent to a model, without what it cannot take, such as pictures. */
export function normalizeMessages(
  messages: readonly ChatMessage[],
  options: { supportsVision?: boolean; dropEmptyTurns?: boolean },
): Turn[] {
  const supportsVision = options.supportsVision === true;
  // Only the last answer with thinking keeps it: the model may need it to continue. Earlier thinking would only cost
  // tokens.
  const thinker = messages.findLast(
    (message) => message.role === "assistant" && message.thinking && hasOutput(message),
  );
  return messages.flatMap((message, position): Turn[] => {
    if (message.role === "user") {
      const blocks = convertUserContent(message.content, supportsVision);
      return blocks.length > 0 ? [{ role: "user", blocks }] : [];
    }
    if (message.role !== "assistant") return [];
    // The ids come from the position in the full list, before anything is dropped: the first call
    // of the third message is `call_2_0`. They are therefore unique within a history and the same
    // on each conversion.
    const toolCalls = toolCallsOf(message).map((call, index) =>
      prepareToolCall(call, `call_${position}_${index}`, supportsVision),
    );
    const turn: AssistantTurn = { role: "assistant", text: textOf(message), toolCalls };
    // Compares by identity, so an equal message elsewhere does not get the thinking.
    if (message === thinker) turn.thinking = message.thinking;
    // Reasoning items, unlike thinking, stay on earlier answers too.
    if (message.responsesReasoningItems?.length) turn.reasoningItems = message.responsesReasoningItems;
    // Checked after thinking is assigned: an answer that had nothing but thinking counts as empty.
    const isEmpty = !turn.text.trim() && toolCalls.length === 0 && !turn.thinking && !turn.reasoningItems;
    if (!isEmpty) return [turn];
    return options.dropEmptyTurns ? [] : [{ ...turn, text: EMPTY_ANSWER }];
  });
}

function hasOutput(message: ChatAssistantMessage): boolean {
  return textOf(message).trim() !== "" || toolCallsOf(message).length > 0;
}

/**
 * `toolCallsForContext` wins even when it is an empty list.
 */
function toolCallsOf({ toolCallsForContext, toolCalls = [] }: ChatAssistantMessage): ChatToolCallContext[] {
  return toolCallsForContext ?? toolCalls;
}

/**
 * A missing result becomes a notice and counts as an error. An empty string is a real result and
 * does not.
 */
function prepareToolCall(call: ChatToolCallContext, id: string, supportsVision: boolean): PreparedToolCall {
  const { name, input, result, isError = false } = call;
  const images = imagesIn(call.resultContent ?? []);
  const notice = !supportsVision && images.length > 0 ? `\n${HIDDEN_SCREENSHOT}` : "";
  return {
    id,
    name,
    input,
    result: result === undefined ? NO_RESULT : result + notice,
    resultImages: supportsVision ? images : [],
    isError: result === undefined || isError,
  };
}

function imagesIn(content: readonly ContentBlock[]): Attachment[] {
  return content.flatMap((block) =>
    block.type === "image" ? [{ mediaType: block.source.media_type, data: block.source.data }] : [],
  );
}
