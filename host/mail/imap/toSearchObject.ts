import type { SearchObject } from "imapflow";
import type { MailSearchInput } from "../../../shared/mail.ts";

/** `bySeconds`: the server can search to the second, and the client then does; else it takes the day in UTC. */
export function toSearchObject(input: MailSearchInput, bySeconds: boolean): SearchObject {
  if (input.unseen && input.seen) throw new Error("unseen 和 seen 不能同时为 true");
  const criteria: SearchObject = {};
  if (input.unseen || input.seen) criteria.seen = !input.unseen;
  for (const field of ["from", "to", "subject", "text"] as const) {
    if (input[field]) criteria[field] = input[field];
  }
  for (const field of ["since", "before"] as const) {
    const text = input[field];
    if (!text) continue;
    const day = calendarDay(text);
    criteria[field] = bySeconds ? new Date(...day) : new Date(Date.UTC(...day));
  }
  return Object.keys(criteria).length > 0 ? criteria : { all: true };
}

function calendarDay(text: string): [year: number, month: number, day: number] {
  // A bare day would be read as UTC, which is the day before west of Greenwich.
  const date = new Date(/^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T00:00` : text);
  // The client would leave it out, and find far too much.
  if (Number.isNaN(date.getTime())) throw new Error(`日期格式不正确：${text}`);
  return [date.getFullYear(), date.getMonth(), date.getDate()];
}
