import { type ApprovalSubject, WHOM_IT_FINDS } from "../../../shared/runEvents.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import type { OperationDescription } from "./OperationDescription.ts";

/** What the user must check before his signature or reply address changes, a task writes to others or a skill goes. */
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
        // A change of a task need not name it.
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
