import { type DamagedLeadFile, LEAD_FILE_DAMAGED } from "../../../shared/api/leads.ts";
import { ApiFailure, messageOf } from "../../api/ApiFailure.ts";
import { isDatabaseDamage } from "../../storage/isDatabaseDamage.ts";
import { latestSnapshot } from "./snapshotFiles.ts";

/** What to throw for a failure of the database: SQLite's own words don't tell which copy can replace a damaged file. */
export function explainDamage(file: string, error: unknown): unknown {
  if (!isDatabaseDamage(error)) return error;
  const details: DamagedLeadFile = { file, latestCopy: latestSnapshot(file) };
  const advice = details.latestCopy
    ? `Its latest verified copy is ${details.latestCopy}`
    : "It has no copy yet";
  const message = `The customer file ${file} is damaged: ${messageOf(error)}. ${advice}`;
  return new ApiFailure(LEAD_FILE_DAMAGED, message, 500, details);
}
