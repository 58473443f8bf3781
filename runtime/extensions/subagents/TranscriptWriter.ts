import { appendFileSync } from "node:fs";
import type { SessionEvent } from "../../loop/SessionEvent.ts";
import type { Message } from "../../models/types.ts";

const LONGEST_TEXT = 32_000;
const LONGEST_PREVIEW = 160;

/** Writes down what a subagent says and does, one JSON record on each line, so that the user can follow it. */
export class TranscriptWriter {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  record(event: SessionEvent): void {
    if (event.type === "message_end" && event.message.role !== "toolResult") {
      const { message } = event;
      const model = message.role === "assistant" ? message.model : undefined;
      this.#write({ recordType: "message", role: message.role, text: cut(textIn(message)), model });
    } else if (event.type === "tool_execution_start") {
      const { toolName, toolCallId, args } = event;
      const argsPayload = cut(JSON.stringify(args) ?? "");
      this.#write({
        recordType: "tool_start",
        toolName,
        toolCallId,
        argsPreview: preview(args),
        argsPayload,
      });
    } else if (event.type === "tool_execution_end") {
      const { toolName, toolCallId, isError } = event;
      const call = { toolName, toolCallId, isError };
      this.#write({ recordType: "tool_end", ...call });
      this.#write({ recordType: "message", role: "toolResult", ...call, text: cut(textIn(event.result)) });
    }
  }

  failure(text: string): void {
    this.#write({ recordType: "stderr", text });
  }

  #write(record: object): void {
    try {
      appendFileSync(this.#file, `${JSON.stringify({ ...record, ts: Date.now() })}\n`);
    } catch (error) {
      // A transcript that cannot be written must not stop the subagent.
      console.warn("[subagents] Could not write to a transcript:", error);
    }
  }
}

export function textIn({ content }: Pick<Message, "content">): string {
  if (typeof content === "string") return content;
  return content.flatMap((part) => (part.type === "text" ? part.text : [])).join("");
}

/** The part of a tool call's input that tells most about it, on one line. */
export function preview(args: unknown): string {
  const { command, path, query, pattern, url } = Object(args);
  const telling = [command, query, pattern, url, path].find((value) => typeof value === "string");
  const text: string = telling ?? JSON.stringify(args) ?? "";
  return text.slice(0, LONGEST_PREVIEW).replaceAll(/\s+/g, " ").toWellFormed();
}

function cut(text: string): string {
  return text.length > LONGEST_TEXT
    ? `${text.slice(0, LONGEST_TEXT).toWellFormed()}… payload truncated`
    : text;
}
