import { type DamagedLeadFile, LEAD_FILE_DAMAGED } from "../../../shared/api/leads.ts";
import { ApiFailure, messageOf } from "../../api/ApiFailure.ts";
import { isDatabaseDamage } from "../../storage/isDatabaseDamage.ts";
import { latestSnapshot } from "./snapshotFiles.ts";

/**
 * If the file is damaged, returns an error that names its latest verified copy. SQLite's own message doesn't say what
 * could replace the file.
 */
export function explainDamage(file: string, error: unknown): unknown {
  if (!isDatabaseDamage(error)) return error;
  const details: DamagedLeadFile = { file, latestCopy: latestSnapshot(file) };
  const advice = details.latestCopy
    ? `Its latest verified copy is ${details.latestCopy}`
    : "It has no copy yet";
  const message = `The customer file ${file} is damaged: ${messageOf(error)}. ${advice}`;
  return new ApiFailure(LEAD_FILE_DAMAGED, message, 500, details);
}
