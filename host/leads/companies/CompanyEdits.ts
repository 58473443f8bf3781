import { randomUUID } from "node:crypto";
import type { CompanyPatch, LeadFollowupInput } from "../../../shared/leads/companies.ts";
import { isLifecycleStatus, type LifecycleStatus } from "../../../shared/leads/lifecycle.ts";
import { positiveNumber } from "../../../shared/looseValues.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { type Clock, clean, distinctTexts, nullableNumber, nullableText } from "../database/values.ts";
import { storedCountry } from "../rules/countries.ts";
import { ACTIVE_COMPANIES_AMONG, findCompanyOutsideTrash } from "./companyLookups.ts";

/** Once somebody has worked on a candidate, it is "following". The program changes no other status by itself. */
export const CANDIDATE_BECOMES_FOLLOWING =
  "lifecycle_status = iif(lifecycle_status = 'candidate', 'following', lifecycle_status)";

const EDITABLE: Record<
  keyof CompanyPatch,
  [column: string, stored: (value: unknown) => string | number | null]
> = {
  lifecycleStatus: ["lifecycle_status", checkedStatus],
  name: ["name", nullableText],
  industry: ["industry", nullableText],
  countryCode: ["country_code", storedCountry],
  nextFollowupAt: ["next_followup_at", (value) => positiveNumber(value) ?? null],
};

/** The user's own changes to companies. They never touch a company in the trash. */
export class CompanyEdits {
  readonly #db: CachedStatementDatabase;
  readonly #now: Clock;

  constructor(db: CachedStatementDatabase, now: Clock) {
    this.#db = db;
    this.#now = now;
  }

  /** `normalized_name` stays as it is, so that later searches still recognise a company that the user has renamed. */
  updateCompany(publicId: string, patch: CompanyPatch): boolean {
    const changes = Object.entries(EDITABLE)
      .filter(([field]) => Object.hasOwn(patch, field))
      .map(([field, [column, stored]]) => [column, stored(patch[field as keyof CompanyPatch])]);
    const company = findCompanyOutsideTrash(this.#db, publicId);
    if (!company || changes.length === 0) return false;
    this.#db.update("companies", company.id, { ...Object.fromEntries(changes), updated_at: this.#now() });
    return true;
  }

  /** Returns how many companies were changed. One that already has this status keeps its place in the list. */
  updateCompaniesStatus(lifecycleStatus: string, companyIds: string[]): number {
    const status = checkedStatus(lifecycleStatus);
    const ids = distinctTexts(companyIds);
    if (ids.length === 0) throw new Error("No companies matched the update");
    return this.#db.run(
      `UPDATE companies SET lifecycle_status = ?1, updated_at = ?2
       WHERE id IN (SELECT c.id FROM ${ACTIVE_COMPANIES_AMONG} AND c.lifecycle_status IS NOT ?1)`,
      status,
      this.#now(),
      JSON.stringify(ids),
    );
  }

  /** Returns the id of the new follow-up. The caller holds the transaction. */
  writeFollowup(input: LeadFollowupInput, publicId: string = randomUUID()): string {
    const db = this.#db;
    const company = findCompanyOutsideTrash(db, input.companyId);
    if (!company) throw new Error("Company not found");
    const [contactId = null] = db.column<number>(
      "SELECT id FROM contacts WHERE public_id = ? AND company_id = ?",
      input.contactId ?? null,
      company.id,
    );
    const now = this.#now();
    const occurredAt = nullableNumber(input.occurredAt) ?? now;
    const dueAt = positiveNumber(input.nextFollowupAt) ?? null;
    const common = { company_id: company.id, contact_id: contactId, created_at: now };
    const activityId = db.insert("followup_activities", {
      public_id: publicId,
      ...common,
      ...followupTexts(input),
      occurred_at: occurredAt,
    });
    if (dueAt) {
      db.insert("followup_tasks", {
        public_id: randomUUID(),
        ...common,
        activity_id: activityId,
        task_type: input.activityType,
        title: clean(input.nextAction) || "继续跟进",
        due_at: dueAt,
        status: "pending",
        updated_at: now,
      });
    }
    db.run(
      `UPDATE companies SET followup_count = followup_count + 1, last_followup_at = ?, next_followup_at = ?,
         ${CANDIDATE_BECOMES_FOLLOWING}, updated_at = ?
       WHERE id = ?`,
      occurredAt,
      dueAt,
      now,
      company.id,
    );
    return publicId;
  }
}

export function followupTexts(input: Omit<LeadFollowupInput, "companyId">) {
  return {
    activity_type: input.activityType,
    direction: input.direction || "outbound",
    result: nullableText(input.result),
    summary: clean(input.summary),
    next_action: nullableText(input.nextAction),
  };
}

export function checkedStatus(value: unknown): LifecycleStatus {
  if (!isLifecycleStatus(value)) throw new Error("Invalid lifecycle status");
  return value;
}
