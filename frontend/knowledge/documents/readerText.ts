import { formatDate } from "../../shell/i18n/formatDate.ts";

const FRONTMATTER = /^\uFEFF?---\r?\n(?:[\s\S]*?\r?\n)??---(?:\r?\n|$)/;

/** Removes the front matter, and the first heading if it repeats the title, which the reader shows above the text. */
export function stripDuplicateTitle(content: string, title: string): string {
  const text = content.replace(FRONTMATTER, "");
  const [heading = "", headingText] = /^\s*#[ \t]+(.*)\r?\n?(?:\r?\n)?/.exec(text) ?? [];
  return headingText?.trim().toLowerCase() === title.trim().toLowerCase() ? text.slice(heading.length) : text;
}

/** The knowledge base writes its log and its table of contents with times in UTC. The user sees them in local time. */
export function withLocalTimes(text: string): string {
  return text.replace(/\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z/g, (time) =>
    formatDate(Date.parse(time), { dateStyle: "medium", timeStyle: "short" }),
  );
}
