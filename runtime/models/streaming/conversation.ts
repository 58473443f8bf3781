import type {
  AssistantMessage,
  ImagePart,
  Message,
  Model,
  TextPart,
  ToolCallPart,
  ToolResultMessage,
} from "../types.ts";

/**
 * The history in the form that every vendor takes, whoever wrote it: each tool call is followed by exactly one
 * result, nothing is empty, and what only the writing model understands is left out for the others.
 */
export function conversationFor(model: Model, messages: readonly Message[]): Message[] {
  const ids = new ToolCallIds(model);
  const conversation: Message[] = [];
  messages.forEach((message, position) => {
    if (message.role === "user") {
      const content = visibleTo(model, message.content);
      if (content.length > 0) conversation.push({ ...message, content });
    } else if (message.role === "assistant") {
      const content = readableBy(model, message);
      if (content.length === 0) return;
      const results: ToolResultMessage[] = [];
      const renamed = content.map((part) => {
        if (part.type !== "toolCall") return part;
        const id = ids.take(part.id, wrote(model, message));
        const result = resultOf(part, messages, position);
        results.push({ ...result, toolCallId: id, content: visibleTo(model, result.content) });
        return { ...part, id };
      });
      conversation.push({ ...message, content: renamed }, ...results);
    }
  });
  return conversation;
}

function visibleTo<Content extends string | (TextPart | ImagePart)[]>(
  model: Model,
  content: Content,
): Content {
  // Half a character, from a text that was cut, makes some vendors refuse the whole conversation.
  if (typeof content === "string") return content.toWellFormed() as Content;
  const seesImages = model.input.includes("image") && model.compat?.takesPictures !== false;
  return content.map((part) => {
    if (part.type === "text") return { ...part, text: part.text.toWellFormed() };
    return seesImages
      ? part
      : { type: "text", text: "[You cannot see this image. Tell the user so, and guess nothing of it.]" };
  }) as Content;
}

function wrote({ api, provider, id }: Model, message: AssistantMessage): boolean {
  return message.api === api && message.provider === provider && message.model === id;
}

function readableBy(model: Model, message: AssistantMessage): AssistantMessage["content"] {
  const isOwn = wrote(model, message);
  const content = message.content.filter((part) => {
    if (part.type === "thinking") return isOwn;
    return part.type === "toolCall" || part.text.trim() !== "";
  });
  // Drop thinking at the end of an answer, with no text or call after it: vendors refuse that.
  const whole = content.slice(0, content.findLastIndex((part) => part.type !== "thinking") + 1);
  return whole.map((part) => {
    if (part.type === "text") return { ...part, text: part.text.toWellFormed() };
    return part.type === "toolCall" && !isOwn ? { ...part, signature: undefined } : part;
  });
}

function resultOf(call: ToolCallPart, messages: readonly Message[], position: number): ToolResultMessage {
  for (const message of messages.slice(position + 1)) {
    if (message.role === "assistant") break;
    if (message.role === "toolResult" && message.toolCallId === call.id) return message;
  }
  return {
    role: "toolResult",
    toolCallId: call.id,
    toolName: call.name,
    content: [{ type: "text", text: "This call was interrupted and has no result." }],
    isError: true,
    timestamp: 0,
  };
}

/**
 * Gives calls a new id where the vendor would refuse the one that another vendor gave. Its own ids go back unchanged: some
 * models number their calls in them, and gateways hide signatures there.
 */
class ToolCallIds {
  readonly #areShort: boolean;
  #count = 0;

  constructor(model: Model) {
    this.#areShort = model.compat?.shortToolCallIds === true;
  }

  take(id: string, isOwn: boolean): string {
    // New ids are counted, not random. The same history must always give the same request, or the vendor's cache does
    // not recognise it.
    const position = String(this.#count++).padStart(5, "0");
    const isAccepted = this.#areShort ? /^[a-zA-Z0-9]{9}$/.test(id) : isOwn || /^[\w-]{1,64}$/.test(id);
    return isAccepted ? id : `call${position}`;
  }
}

/** For formats in which a tool result can only be text. Its images are moved into a user message behind the results. */
export function withImagesAfterResults(conversation: Message[]): Message[] {
  const changed: Message[] = [];
  let images: (TextPart | ImagePart)[] = [];
  const showImages = () => {
    if (images.length > 0) changed.push({ role: "user", content: images, timestamp: 0 });
    images = [];
  };
  for (const message of conversation) {
    if (message.role !== "toolResult") {
      showImages();
      changed.push(message);
      continue;
    }
    const shown = message.content.filter((part) => part.type === "image");
    if (shown.length > 0) images.push({ type: "text", text: `Images from ${message.toolName}:` }, ...shown);
    changed.push({ ...message, content: message.content.filter((part) => part.type === "text") });
  }
  showImages();
  return changed;
}

export function textOf(content: ToolResultMessage["content"]): string {
  const texts = content.filter((part) => part.type === "text").map((part) => part.text);
  // Some vendors refuse an empty result.
  return texts.join("\n") || "(no text)";
}
