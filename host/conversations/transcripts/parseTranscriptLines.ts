import { isRecord } from "../../../shared/isRecord.ts";
import { givenText, jsonIn, recordOf, textOf } from "../../../shared/looseValues.ts";
import type { SubagentToolEvent, SubagentTranscriptEvent } from "../../../shared/subagentTranscript.ts";
import { safeTranscriptEvent } from "./displaySafeText.ts";

type TranscriptRecord = Record<string, unknown>;

const LONGEST_OUTPUT = 8_000;
const CUT_MARKS = ["… payload truncated", "[Showing lines"];

/**
 * `conversationStarted` is true if the beginning of the transcript is missing. Otherwise the first user message is the
 * subagent's task, which is not shown.
 */
export function parseTranscriptLines(lines: readonly string[], conversationStarted: boolean) {
  const reader = new TranscriptReader(conversationStarted);
  const records = lines.filter((line) => line.trim()).map(parseRecord);
  for (const record of records) if (record) reader.read(record);
  return {
    events: reader.events.map(safeTranscriptEvent),
    malformed: records.filter((record) => !record).length,
    sawTruncation: records.some((record) => record?.recordType === "truncated"),
  };
}

export function parseRecord(line: string): TranscriptRecord | undefined {
  const record = jsonIn(line);
  return isRecord(record) ? record : undefined;
}

class TranscriptReader {
  readonly events: SubagentTranscriptEvent[] = [];
  readonly #answered = new Set<SubagentToolEvent>();
  #hasStarted: boolean;

  constructor(hasStarted: boolean) {
    this.#hasStarted = hasStarted;
  }

  read(record: TranscriptRecord): void {
    const timestamp = Number.isFinite(record.ts) ? (record.ts as number) : undefined;
    const notice = record.recordType === "stderr" && givenText(record.text);
    if (notice) this.events.push({ kind: "notice", text: clipped(notice), tone: "error", timestamp });
    else if (record.recordType === "tool_start") this.#startTool(record, timestamp);
    else if (record.recordType === "tool_end") this.#endTool(record, timestamp);
    else if (record.recordType === "message") this.#readMessage(record, timestamp);
  }

  #startTool(record: TranscriptRecord, timestamp: number | undefined): void {
    this.events.push({
      kind: "tool",
      toolCallId: givenText(record.toolCallId),
      name: givenText(record.toolName) ?? "tool",
      args: givenText(record.argsPreview),
      argsPayload: givenText(record.argsPayload),
      status: "running",
      timestamp,
      startedAt: timestamp,
    });
  }

  #endTool(record: TranscriptRecord, timestamp: number | undefined): void {
    const tool = this.#findTool(givenText(record.toolCallId), givenText(record.toolName));
    if (!tool) return;
    if (!this.#answered.has(tool)) tool.status = record.isError === true ? "error" : "complete";
    tool.endedAt ??= timestamp;
  }

  #readMessage(record: TranscriptRecord, timestamp: number | undefined): void {
    const inner = recordOf(record.message);
    const role = givenText(record.role) ?? givenText(inner.role);
    const said = [record.text, inner.text, inner.content].map(textOf).find(Boolean);
    if (role === "toolResult" || role === "tool_result") this.#readResult(record, inner, said, timestamp);
    else if (role === "assistant") {
      this.#hasStarted = true;
      if (said)
        this.events.push({ kind: "assistant", text: said, model: givenText(record.model), timestamp });
    } else if (role === "user" && said && this.#hasStarted) {
      this.events.push({ kind: "user", text: said, timestamp });
    }
  }

  #readResult(record: TranscriptRecord, inner: TranscriptRecord, output?: string, timestamp?: number): void {
    const toolCallId = givenText(record.toolCallId) ?? givenText(inner.toolCallId);
    const name = givenText(record.toolName) ?? givenText(inner.toolName) ?? "tool";
    const hasFailed = record.isError === true || inner.isError === true;
    let tool = this.#findTool(toolCallId, name);
    if (!tool) {
      tool = { kind: "tool", toolCallId, name, status: "running", timestamp };
      this.events.push(tool);
    }
    if (this.#answered.has(tool)) return;
    this.#answered.add(tool);
    tool.status = hasFailed ? "error" : "complete";
    tool.endedAt ??= timestamp;
    if (!output) return;
    tool.output = clipped(output);
    const wasCut = record.outputTruncated === true || CUT_MARKS.some((mark) => output.includes(mark));
    if (wasCut || tool.output !== output) tool.outputTruncated = true;
    if (hasFailed) tool.error = clipped(output.split(/\r?\n/).find((line) => line.trim()) ?? output);
  }

  #findTool(toolCallId: string | undefined, name: string | undefined): SubagentToolEvent | undefined {
    const fits = (tool: SubagentToolEvent) =>
      toolCallId
        ? tool.toolCallId === toolCallId
        : !this.#answered.has(tool) && tool.name === (name ?? tool.name);
    return this.events.findLast((event): event is SubagentToolEvent => event.kind === "tool" && fits(event));
  }
}

function clipped(text: string): string {
  return text.length > LONGEST_OUTPUT ? `${text.slice(0, LONGEST_OUTPUT).toWellFormed()}…` : text;
}
