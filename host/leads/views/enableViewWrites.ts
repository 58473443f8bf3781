import { messageOf } from "../../api/ApiFailure.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { type Clock, parseJsonRecord } from "../database/values.ts";
import { fileEarlierMails } from "../outreach/fileSentMails.ts";
import { WRITE_FUNCTION, type WritableView } from "./agentViews.ts";
import { candidateWriter } from "./candidateWrites.ts";
import { channelWriter } from "./channelWrites.ts";
import { companyWriter, contactWriter, followupWriter } from "./companyWrites.ts";
import { ViewWrite, type ViewWriter } from "./ViewWrite.ts";

/** Whom a write has reached: ids and name. */
export type WrittenRow = Record<string, string>;

/** Told of a list that is refused. */
const MOST_REFUSALS = 30;

export interface ViewWrites {
  /** They come as they are written. */
  rows: WrittenRow[];
  /** Fails with every row that was refused: a long list must not come once for each. */
  check(): void;
}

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
 * ingest and the page use, so no rule exists twice. The caller runs the statement in a transaction that ends with
 * `check`, and keeps the agent's own SQL from calling `WRITE_FUNCTION`.
 */
export function enableViewWrites(db: CachedStatementDatabase, now: Clock = Date.now): ViewWrites {
  const rows: WrittenRow[] = [];
  const refusals: string[] = [];
  const { lastCompanyId } = db.one<{ lastCompanyId: number }>(
    "SELECT ifnull(max(id), 0) AS lastCompanyId FROM companies",
  );
  db.raw().function(WRITE_FUNCTION, (view, json, before) => {
    const writer = WRITERS[view as WritableView];
    const row = parseJsonRecord(json as string);
    const write = new ViewWrite(db, now(), row, parseJsonRecord(before as string | null), lastCompanyId);
    const allowed = before === null ? writer.insertable : writer.updatable;
    const refused = write.changedColumns.find((column) => !allowed.includes(column));
    if (refused) {
      const other = Object.entries(WRITERS).find(([, { updatable }]) => updatable.includes(refused))?.[0];
      const advice = other && other !== view ? `: UPDATE it in ${other}` : "";
      throw new Error(`${refused} of ${view} cannot be ${before === null ? "set" : "changed"}${advice}`);
    }
    try {
      if (before === null) Object.assign(row, writer.insert(write));
      else if (write.changedColumns.length > 0) writer.update(write);
      if (row.company_id) fileEarlierMails(db, write.company().id, write.time);
      const told = TELLING.flatMap((column) => (row[column] ? [[column, String(row[column])]] : []));
      rows.push(Object.fromEntries(told));
    } catch (error) {
      const name = row.name ?? row.company_name;
      refusals.push(name ? `${name}: ${messageOf(error)}` : messageOf(error));
    }
    return null;
  });
  return {
    rows,
    check() {
      if (refusals.length === 0) return;
      const rest = refusals.length > MOST_REFUSALS ? `\n… ${refusals.length} in all` : "";
      const others = rows.length > 0 ? "什么也没有写入，其余各行也没有：\n" : "";
      throw new Error(others + refusals.slice(0, MOST_REFUSALS).join("\n") + rest);
    },
  };
}
