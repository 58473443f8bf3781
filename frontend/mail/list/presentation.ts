import type { MailMessageSummary } from "../../../shared/mail.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";

/** In the order in which they are shown. */
const KNOWN_FOLDERS = [
  ["inbox", /^(inbox|收件箱)$/i],
  ["sent", /^(sent( ?(items|mail|messages))?|已发送(邮件箱?)?|已发邮件)$/i],
  ["drafts", /^(drafts?|草稿箱?)$/i],
  ["archive", /^(archives?|归档|存档)$/i],
  ["trash", /^(trash|bin|deleted( ?(items|messages))?|已删除(邮件)?)$/i],
] as const;

/** Below these, some servers keep the usual folders. */
const USUAL_PARENT = /^(inbox|\[gmail\]|\[google mail\])[./]/i;

export interface PresentedFolder {
  path: string;
  label: string;
  kind: (typeof KNOWN_FOLDERS)[number][0] | "other";
}

export function presentFolders(paths: string[], defaultMailbox = "INBOX"): PresentedFolder[] {
  const labels = getTexts(mailTexts).folders;
  return [...new Set([defaultMailbox, ...paths])]
    .filter(Boolean)
    .map((path) => {
      const known = KNOWN_FOLDERS.find(([, pattern]) => pattern.test(path.replace(USUAL_PARENT, "")));
      const weight = known ? KNOWN_FOLDERS.indexOf(known) : KNOWN_FOLDERS.length;
      const [kind] = known ?? (["other"] as const);
      return { path, label: kind === "other" ? path : labels[kind], kind, weight };
    })
    .sort((a, b) => a.weight - b.weight || a.label.localeCompare(b.label, "zh-CN"));
}

export function searchMessages(items: MailMessageSummary[], query: string): MailMessageSummary[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return items;
  return items.filter(({ subject, snippet, from, to }) => {
    const people = [...from, ...to].map(({ name = "", address }) => `${name} ${address}`);
    return [subject, snippet, ...people].join(" ").toLowerCase().includes(wanted);
  });
}

/** The local midnight with which a day began. */
export function midnight(now: Date, daysAgo = 0): Date {
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo);
}

export function groupByRecency<Item extends { date?: string }>(items: Item[], now = new Date()) {
  const [today, week] = [midnight(now), midnight(now, 6)];
  const groups = Object.groupBy(items, ({ date = "" }) => {
    const time = new Date(date);
    if (time >= today) return "today";
    return time >= week ? "recent" : "earlier";
  });
  return (["today", "recent", "earlier"] as const).flatMap((key) =>
    groups[key] ? { key, items: groups[key] } : [],
  );
}

/** As short as is still clear. */
export function formatDateTime(date: string | undefined, now = new Date()): string {
  if (!date) return "";
  const time = new Date(date);
  if (time.toDateString() === now.toDateString()) return time.toTimeString().slice(0, 5);
  const day = `${time.getMonth() + 1}/${time.getDate()}`;
  return time.getFullYear() === now.getFullYear() ? day : `${time.getFullYear()}/${day}`;
}
