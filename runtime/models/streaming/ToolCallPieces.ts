export interface ToolCallPiece {
  index?: number;
  id?: string | null;
  function?: { name?: string | null; arguments?: string | object | null };
  extra_content?: { google?: { thought_signature?: string } };
}

interface ToolCall {
  index: number;
  id: string;
  name: string;
  text: string;
  signature?: string;
}

/** Puts the tool calls of a chat-completions stream together. */
export class ToolCallPieces {
  readonly #calls: ToolCall[] = [];

  add({ index, id, function: part, extra_content }: ToolCallPiece): void {
    const place = index ?? this.#calls.at(-1)?.index ?? 0;
    let call = this.#calls.findLast((known) => known.index === place);
    // Some servers number every call 0, or not at all: then a new id and name begin the next one.
    if (!call || (id && part?.name && call.id && id !== call.id)) {
      call = { index: place, id: "", name: "", text: "" };
      this.#calls.push(call);
    }
    call.id ||= id ?? "";
    call.name ||= part?.name ?? "";
    const text = part?.arguments ?? "";
    call.text += typeof text === "string" ? text : JSON.stringify(text);
    call.signature ??= extra_content?.google?.thought_signature;
  }

  finished(): readonly ToolCall[] {
    return this.#calls;
  }
}
