/** What came of a source: a new page, a change of others, a conflict with them, or nothing. */
export const DISPOSITIONS = ["new", "update", "disputed", "no-material"] as const;
export type Disposition = (typeof DISPOSITIONS)[number];

export const DISPOSITION_LABELS: Record<Disposition, string> = {
  new: "New",
  update: "Update",
  disputed: "Disputed",
  "no-material": "No material",
};
