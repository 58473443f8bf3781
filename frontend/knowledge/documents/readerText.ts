import { formatDate } from "../../shell/i18n/formatDate.ts";

const FRONTMATTER = /^\uFEFF?---\r?\n(?:[\s\S]*?\r?\n)??---(?:\r?\n|$)/;

/** Without the front matter, and without the heading that the reader shows above the text anyway. */
export function stripDuplicateTitle(content: string, title: string): string {
  const text = content.replace(FRONTMATTER, "");
  const [heading = "", headingText] = /^\s*#[ \t]+(.*)\r?\n?(?:\r?\n)?/.exec(text) ?? [];
  return headingText?.trim().toLowerCase() === title.trim().toLowerCase() ? text.slice(heading.length) : text;
}

/** The vault's own files tell times in UTC. */
export function withLocalTimes(text: string): string {
  return text.replace(/\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z/g, (time) =>
    formatDate(Date.parse(time), { dateStyle: "medium", timeStyle: "short" }),
  );
}
