import { knownName } from "../../../shared/attachmentName.ts";
import { type ApprovalSubject, WHOM_IT_FINDS } from "../../../shared/runEvents.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import type { OperationDescription } from "./OperationDescription.ts";

type Subject = Exclude<ApprovalSubject, { kind: "command" | "lasting-change" }>;
type Description = Omit<OperationDescription, "letter" | "raw" | "rawLabel">;

/** What the user must check before a mail leaves, his signature changes or a skill goes. */
export function describeSubject(subject: Subject): Description {
  const description = describe(subject);
  const accounts = "accounts" in subject ? (subject.accounts ?? []) : [];
  if (accounts.length === 0) return description;
  const { accountOp } = getI18n().chatExtras.permission;
  const warning = format(accountOp.accounts, { accounts: accounts.join(", ") });
  const isImitated = "imitated" in subject && !!subject.imitated?.length;
  const riskNote = isImitated ? description.riskNote : accountOp.riskNote;
  return { ...description, details: [...description.details, warning], riskNote };
}

function describe(subject: Subject): Description {
  const texts = getI18n().chatExtras.permission;
  const { mailOp, taskMailOp, chatMessageOp, signatureOp, removeSkillOp, replyAddressOp, lessonOp } = texts;
  if (subject.kind === "skill-removal") {
    const { title, summary } = removeSkillOp;
    return { title, summary: format(summary, { name: subject.name }), details: [] };
  }
  if (subject.kind === "task-skill") {
    const { title, summary } = texts.taskSkillOp;
    const details = subject.task ? [format(taskMailOp.subject, { subject: subject.task })] : [];
    return { title, summary: format(summary, { skill: subject.skill }), details };
  }
  if (subject.kind === "chat-message") {
    return { ...chatMessageOp, details: [] };
  }
  if (subject.kind === "delivery") {
    return { ...texts.deliveryOp, details: subject.files.map((path) => knownName(path)) };
  }
  if (subject.kind === "reply-address") {
    const { title, summary, summaryEmpty } = replyAddressOp;
    const { address } = subject;
    return { title, summary: address ? summary : summaryEmpty, details: address ? [address] : [] };
  }
  if (subject.kind === "address") {
    const { title, summary, was, now, riskNote } = texts.addressOp;
    const details = [
      subject.place && format(texts.location, { path: subject.place }),
      subject.was && format(was, { text: subject.was }),
      format(now, { text: subject.now }),
    ];
    return { title, summary, details: details.filter(Boolean) as string[], riskNote };
  }
  if (subject.kind === "lesson") return { ...lessonOp, details: [] };
  if (subject.kind === "program") return { ...lessonOp, ...texts.programOp, details: [] };
  if (subject.kind === "upload") {
    const { title, someSite } = texts.uploadOp;
    // An answer that he has asked for can hold one.
    const summary = subject.accounts?.length ? texts.accountOp.upload : texts.uploadOp.summary;
    const servers = subject.servers.join(", ") || someSite;
    return { title, summary: format(summary, { servers }), details: [], riskNote: lessonOp.riskNote };
  }
  if (subject.kind === "signature") {
    const { title, summary, summaryEmpty, riskNote } = signatureOp;
    const lines = subject.text.split("\n").filter((line) => line.trim());
    return lines.length > 0
      ? { title, summary, details: lines, riskNote }
      : { title, summary: summaryEmpty, details: [] };
  }
  if (!("attachments" in subject)) {
    const whom = "newPeople" in subject ? subject.newPeople : subject.recipients;
    return { ...mailOp, details: [format(mailOp.recipients, { names: whom.join(", ") })] };
  }
  const isOfTask = subject.kind === "task-mail";
  const { title, summary, subject: about, riskNote } = isOfTask ? taskMailOp : mailOp;
  const names = subject.recipients.map((name) => (name === WHOM_IT_FINDS ? mailOp.whomItFinds : name));
  const files = subject.attachments.map((path, place) => {
    const opening = subject.openings?.[place];
    return opening ? `${knownName(path)} (${opening})` : knownName(path);
  });
  const { costs = [], guessed = [], imitated = [], names: others = [], prices = [], alike = [] } = subject;
  return {
    title,
    summary,
    details: [
      format(mailOp.recipients, { names: names.join(", ") }),
      ...(guessed.length > 0 ? [format(mailOp.guessed, { names: guessed.join(", ") })] : []),
      // Right below, where a letter more or less can be seen.
      ...(imitated.length > 0 ? [format(mailOp.imitated, { names: imitated.join(", ") })] : []),
      // A change of a task need not name it.
      ...(isOfTask && !subject.subject ? [] : [format(about, { subject: subject.subject })]),
      ...(files.length > 0 ? [format(mailOp.attachments, { names: files.join(", ") })] : []),
      ...(costs.length > 0 ? [format(mailOp.costs, { names: costs.join(", ") })] : []),
      ...(others.length > 0 ? [format(mailOp.names, { names: others.join(", ") })] : []),
      ...(prices.length > 0 ? [format(mailOp.prices, { prices: prices.join("; ") })] : []),
      ...(alike.length > 0 ? [format(mailOp.alike, { names: alike.join(", ") })] : []),
    ],
    riskNote: imitated.length > 0 ? mailOp.imitatedRisk : riskNote,
  };
}
