import { calendarDate, collapseWhiteSpace } from "../common/text.ts";

/** What came of a source: a new page, a change of others, a conflict with them, or nothing. */
export const DISPOSITIONS = ["new", "update", "disputed", "no-material"] as const;
export type Disposition = (typeof DISPOSITIONS)[number];

const LABELS: Record<Disposition, string> = {
  new: "New",
  update: "Update",
  disputed: "Disputed",
  "no-material": "No material",
};

/** The log's entry on a text of the raw layer. The evidence check reads the heading, and then misses no citation of it. */
export function dispositionEntry(path: string, disposition: Disposition, title = path): string {
  const [subject, details] =
    disposition === "no-material" ? [`no material: ${path}`, []] : [title, [`- Raw: ${path}`]];
  const heading = `## [${calendarDate()}] ingest | ${collapseWhiteSpace(subject)}`;
  return [heading, "", `- Disposition: ${LABELS[disposition]}`, ...details].join("\n");
}
