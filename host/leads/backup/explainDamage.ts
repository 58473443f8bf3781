import { type DamagedLeadFile, LEAD_FILE_DAMAGED } from "../../../shared/api/leads.ts";
import { ApiFailure, messageOf } from "../../api/ApiFailure.ts";
import { latestSnapshot } from "./snapshotFiles.ts";

/** SQLite's codes for a corrupt file, and for one that is no database at all. */
const DAMAGED = [11, 26];

/** What to throw for a failure of the database: SQLite's own words don't tell which copy can replace a damaged file. */
export function explainDamage(file: string, error: unknown): unknown {
  const { errcode = 0 }: { errcode?: number } = Object(error);
  // The low byte is the kind of failure, the rest its variety.
  if (!DAMAGED.includes(errcode & 0xff)) return error;
  const details: DamagedLeadFile = { file, latestCopy: latestSnapshot(file) };
  const advice = details.latestCopy
    ? `Its latest verified copy is ${details.latestCopy}`
    : "It has no copy yet";
  const message = `The customer file ${file} is damaged: ${messageOf(error)}. ${advice}`;
  return new ApiFailure(LEAD_FILE_DAMAGED, message, 500, details);
}
