import { baseName } from "../../../shared/fileNames.ts";
import { productToolName } from "../../../shared/toolNames.ts";
import { pickFirstText } from "../../messages/tools/toolInput.ts";
import { toolDoing } from "../../messages/tools/toolNames.ts";
import type { PendingToolConfirmation } from "../../run/confirmations/pendingConfirmations.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { describeCommand } from "./describeCommand.ts";
import { describeSubject } from "./describeSubject.ts";
import type { OperationDescription } from "./OperationDescription.ts";

export function describeOperation({
  toolName,
  description,
  input,
  subject,
}: Pick<PendingToolConfirmation, "toolName" | "description" | "input" | "subject">): OperationDescription {
  const tool = productToolName(toolName);
  // Not only the shell tool runs commands: a tool that adds an MCP server also starts one.
  if (subject?.kind === "command") return describeCommand(subject.command);
  if (tool === "run_command") return describeCommand(String(input.command ?? description));
  const texts = getI18n().chatExtras.permission;
  const raw = { raw: description, rawLabel: texts.rawDetails };
  if (subject && subject.kind !== "mails") {
    return { ...describeSubject(subject), ...raw, raw: wholeInput(input) };
  }
  const operation = { write_text_file: texts.writeFileOp, edit_text_file: texts.editFileOp }[tool];
  if (!operation) {
    return { title: toolDoing(toolName, input), summary: description, details: [], ...raw };
  }
  const path = pickFirstText(input, ["path", "filePath", "target_file"]);
  return {
    title: operation.title,
    summary: path ? format(operation.summaryNamed, { name: baseName(path) }) : operation.summary,
    details: path ? [format(texts.location, { path })] : [],
    ...raw,
  };
}

/** The tool call's input as readable text. Unlike in JSON, line breaks stay line breaks. */
function wholeInput(input: Record<string, unknown>): string {
  return Object.entries(input)
    .map(([name, value]) => `${name}: ${typeof value === "string" ? value : JSON.stringify(value)}`)
    .join("\n");
}
