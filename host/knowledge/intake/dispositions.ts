import { calendarDate, collapseWhiteSpace } from "../common/text.ts";

/**
 * What a source has brought to the wiki: a new page, changes to existing pages, a contradiction to them, or nothing
 * new.
 */
export const DISPOSITIONS = ["new", "update", "disputed", "no-material"] as const;
export type Disposition = (typeof DISPOSITIONS)[number];

const LABELS: Record<Disposition, string> = {
  new: "New",
  update: "Update",
  disputed: "Disputed",
  "no-material": "No material",
};

/**
 * Returns the log entry for a text in `.raw/` that was worked in. The evidence check reads the heading: a text that has
 * brought nothing new need not be cited by any page.
 */
export function dispositionEntry(path: string, disposition: Disposition, title = path): string {
  const [subject, details] =
    disposition === "no-material" ? [`no material: ${path}`, []] : [title, [`- Raw: ${path}`]];
  const heading = `## [${calendarDate()}] ingest | ${collapseWhiteSpace(subject)}`;
  return [heading, "", `- Disposition: ${LABELS[disposition]}`, ...details].join("\n");
}
