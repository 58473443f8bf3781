import { isRecord } from "../../../shared/isRecord.ts";
import type { SubagentTranscriptEvent } from "../../../shared/subagentTranscript.ts";

const BINARY_PLACEHOLDER = "[binary content omitted]";

/**
 * Control characters except tab and line feed, characters that reverse the direction of text, and code points without a
 * defined character.
 */
const UNSAFE = /(?![\t\n])[\p{Cc}\p{Bidi_Control}\p{Co}\p{Cs}\p{Noncharacter_Code_Point}]/gu;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
const SUSPICIOUS = /[\x00-\x08\x0e-\x1f]/g;

/** Replaces invisible characters, which could hide or reorder the text for the user, by codes such as "[U+202E]". */
export function safeTerminalText(text: string): string {
  const lines = text.replaceAll("\r\n", "\n");
  if (looksLikeBinaryContent(lines)) return BINARY_PLACEHOLDER;
  return lines.replaceAll(UNSAFE, (unsafe) => {
    const number = (unsafe.codePointAt(0) ?? 0).toString(16).toUpperCase();
    return `[U+${number.padStart(4, "0")}]`;
  });
}

function looksLikeBinaryContent(text: string): boolean {
  const isFullOf = (sign: RegExp, least: number) => {
    const count = text.match(sign)?.length ?? 0;
    return count >= least && count * 10 >= [...text].length;
  };
  return text.includes("\0") || isFullOf(SUSPICIOUS, 4) || isFullOf(/\ufffd/g, 3);
}

export function safeTranscriptEvent(event: SubagentTranscriptEvent): SubagentTranscriptEvent {
  const members = Object.entries(event).map(([name, value]) => {
    if (typeof value !== "string" || name === "toolCallId") return [name, value];
    return [name, name === "argsPayload" ? safeJsonText(value) : safeTerminalText(value)];
  });
  return Object.fromEntries(members);
}

/** Like `safeTerminalText`, for the strings within JSON. If all of them are safe, the text stays as it is. */
function safeJsonText(text: string): string {
  try {
    const value = JSON.parse(text);
    const safe = JSON.stringify(sanitizeJsonDisplayValue(value));
    return safe === JSON.stringify(value) ? text : safe;
  } catch {
    return safeTerminalText(text);
  }
}

function sanitizeJsonDisplayValue(value: unknown): unknown {
  if (typeof value === "string") return safeTerminalText(value);
  if (Array.isArray(value)) return value.map(sanitizeJsonDisplayValue);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, inner]) => [safeTerminalText(key), sanitizeJsonDisplayValue(inner)]),
  );
}
