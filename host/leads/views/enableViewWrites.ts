import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { type Clock, parseJsonRecord } from "../database/values.ts";
import { WRITE_FUNCTION, type WritableView } from "./agentViews.ts";
import { candidateWriter } from "./candidateWrites.ts";
import { channelWriter } from "./channelWrites.ts";
import { companyWriter, contactWriter, followupWriter } from "./companyWrites.ts";
import { ViewWrite, type ViewWriter } from "./ViewWrite.ts";

/** Whom a write has reached: ids and name. */
export type WrittenRow = Record<string, string>;

const TELLING = ["company_id", "contact_id", "followup_id", "candidate_id", "name", "company_name", "value"];

const WRITERS: Record<WritableView, ViewWriter> = {
  agent_lead_companies: companyWriter,
  agent_lead_contacts: contactWriter,
  agent_lead_channels: channelWriter,
  agent_lead_followups: followupWriter,
  agent_lead_customs_candidates: candidateWriter,
};

/**
 * Lets this connection INSERT into and UPDATE the writable views. Their triggers hand each row to the classes that
 * ingest and the page use, so no rule exists twice. The caller runs the statement in a transaction, and keeps the
 * agent's own SQL from calling `WRITE_FUNCTION`. Answers the rows, which come as they are written.
 */
export function enableViewWrites(db: CachedStatementDatabase, now: Clock = Date.now): WrittenRow[] {
  const written: WrittenRow[] = [];
  db.raw().function(WRITE_FUNCTION, (view, json, before) => {
    const writer = WRITERS[view as WritableView];
    const row = parseJsonRecord(json as string);
    const write = new ViewWrite(db, now(), row, parseJsonRecord(before as string | null));
    const allowed = before === null ? writer.insertable : writer.updatable;
    const refused = write.changedColumns.find((column) => !allowed.includes(column));
    if (refused) {
      const other = Object.entries(WRITERS).find(([, { updatable }]) => updatable.includes(refused))?.[0];
      const advice = other && other !== view ? `: UPDATE it in ${other}` : "";
      throw new Error(`${refused} of ${view} cannot be ${before === null ? "set" : "changed"}${advice}`);
    }
    if (before === null) Object.assign(row, writer.insert(write));
    else if (write.changedColumns.length > 0) writer.update(write);
    const told = TELLING.flatMap((column) => (row[column] ? [[column, String(row[column])]] : []));
    written.push(Object.fromEntries(told));
    return null;
  });
  return written;
}
