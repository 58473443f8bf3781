import { type ApprovalSubject, WHOM_IT_FINDS } from "../../../shared/runEvents.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import type { OperationDescription } from "./OperationDescription.ts";

/**
 * What the user must check before a tool call changes his mail signature or reply address, lets a task write to other
 * people, or deletes a skill.
 */
export function describeSubject(
  subject: Exclude<ApprovalSubject, { kind: "command" | "mails" }>,
): Omit<OperationDescription, "raw" | "rawLabel"> {
  const { taskMailOp, signatureOp, replyAddressOp, removeSkillOp } = getI18n().chatExtras.permission;
  switch (subject.kind) {
    case "skill-removal": {
      const { title, summary } = removeSkillOp;
      return { title, summary: format(summary, { name: subject.name }), details: [] };
    }
    case "task-mail": {
      const { title, summary, recipients, whomItFinds, task, riskNote } = taskMailOp;
      const names = subject.recipients.map((name) => (name === WHOM_IT_FINDS ? whomItFinds : name));
      const details = [
        format(recipients, { names: names.join(", ") }),
        // A tool call that changes a task may leave out the task's name.
        ...(subject.task ? [format(task, { name: subject.task })] : []),
      ];
      return { title, summary, details, riskNote };
    }
    case "signature": {
      const { title, summary, summaryEmpty, riskNote } = signatureOp;
      const lines = subject.text.split("\n").filter((line) => line.trim());
      return lines.length > 0
        ? { title, summary, details: lines, riskNote }
        : { title, summary: summaryEmpty, details: [] };
    }
    case "reply-address": {
      const { title, summary, summaryEmpty } = replyAddressOp;
      const { address } = subject;
      return address ? { title, summary, details: [address] } : { title, summary: summaryEmpty, details: [] };
    }
  }
}
