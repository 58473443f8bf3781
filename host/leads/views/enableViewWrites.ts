import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { type Clock, parseJsonRecord } from "../database/values.ts";
import { WRITE_FUNCTION, type WritableView } from "./agentViews.ts";
import { candidateWriter } from "./candidateWrites.ts";
import { channelWriter } from "./channelWrites.ts";
import { companyWriter, contactWriter, followupWriter } from "./companyWrites.ts";
import { ViewWrite, type ViewWriter } from "./ViewWrite.ts";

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
 * agent's own SQL from calling `WRITE_FUNCTION`.
 */
export function enableViewWrites(db: CachedStatementDatabase, now: Clock = Date.now): void {
  db.raw().function(WRITE_FUNCTION, (view, row, before) => {
    const writer = WRITERS[view as WritableView];
    const write = new ViewWrite(
      db,
      now(),
      parseJsonRecord(row as string),
      parseJsonRecord(before as string | null),
    );
    const allowed = before === null ? writer.insertable : writer.updatable;
    const refused = write.changedColumns.find((column) => !allowed.includes(column));
    if (refused) throw new Error(`${refused} of ${view} cannot be ${before === null ? "set" : "changed"}`);
    if (before === null) writer.insert(write);
    else if (write.changedColumns.length > 0) writer.update(write);
    return null;
  });
}
