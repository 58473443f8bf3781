import { baseName } from "../../../shared/fileNames.ts";
import type { ApprovalSubject } from "../../../shared/runEvents.ts";
import { DEFAULT_HOUR, SCHEDULE_FREQUENCIES, type TaskSchedule } from "../../../shared/schedule.ts";
import { productToolName } from "../../../shared/toolNames.ts";
import { pickFirstText } from "../../messages/tools/toolInput.ts";
import { toolDoing } from "../../messages/tools/toolNames.ts";
import type { PendingToolConfirmation } from "../../run/confirmations/pendingConfirmations.ts";
import { describeSchedule } from "../../shell/describeSchedule.ts";
import { format, getI18n, getTexts } from "../../shell/i18n/language.ts";
import { scheduleTexts } from "../../shell/i18n/texts/schedule.ts";
import { describeCommand } from "./describeCommand.ts";
import { describeSubject } from "./describeSubject.ts";
import { letterOf } from "./letterOf.ts";
import type { OperationDescription } from "./OperationDescription.ts";

export function describeOperation(
  {
    toolName,
    description,
    input,
    subject,
  }: Pick<PendingToolConfirmation, "toolName" | "description" | "input" | "subject">,
  workingFolder?: string,
): OperationDescription {
  const tool = productToolName(toolName);
  // Not only the shell runs commands: a server to add is one too.
  if (subject?.kind === "command") return describeCommand(subject.command, workingFolder);
  if (tool === "run_command" && !subject)
    return describeCommand(String(input.command ?? description), workingFolder);
  const texts = getI18n().chatExtras.permission;
  const raw = { raw: description, rawLabel: texts.rawDetails };
  if (subject?.kind === "lasting-change") {
    const summary = texts.lastingChange[subject.of];
    return { title: toolDoing(toolName, input), summary, details: [], ...raw, raw: wholeInput(input) };
  }
  if (subject) {
    return { ...describeSubject(subject), letter: wordsOf(subject, input), ...raw, raw: wholeInput(input) };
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

/** What the user must read before he allows it. */
function wordsOf(subject: ApprovalSubject, input: Record<string, unknown>): string | undefined {
  if (subject.kind === "mail") return letterOf(input);
  if (subject.kind === "lesson" || subject.kind === "upload" || subject.kind === "program")
    return subject.text;
  if (subject.kind === "chat-message") {
    const { recipients: whom } = getI18n().chatExtras.permission.mailOp;
    const parts = subject.messages.map(
      ({ recipients, text }) => `${format(whom, { names: recipients.join(", ") })}\n${text}`,
    );
    return parts.join("\n\n");
  }
  if (subject.kind !== "task-mail") return undefined;
  return [scheduleIn(input), input.prompt].filter(Boolean).join("\n");
}

/** The agent may have made a daily task of "remind her once". */
function scheduleIn(input: Record<string, unknown>): string {
  const frequency = SCHEDULE_FREQUENCIES.find((each) => each === input.frequency);
  if (!frequency) return "";
  const { time_hour: hour = DEFAULT_HOUR, time_minute: minute = 0, day_of_week: dayOfWeek } = input;
  const { interval_value: value, interval_unit: unit, date } = input;
  const schedule = {
    frequency,
    time: { hour, minute },
    dayOfWeek,
    date,
    interval: { value, unit },
  } as TaskSchedule;
  return describeSchedule({ schedule }, getTexts(scheduleTexts));
}

/** With the line breaks of its texts. */
function wholeInput(input: Record<string, unknown>): string {
  return Object.entries(input)
    .map(([name, value]) => `${name}: ${typeof value === "string" ? value : JSON.stringify(value)}`)
    .join("\n");
}
