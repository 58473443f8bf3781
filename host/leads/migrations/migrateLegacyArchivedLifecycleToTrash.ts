import { randomUUID } from "node:crypto";
import { ARCHIVED_REASON, moveToTrash, type TrashItem } from "../cleanup/trash.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { active } from "../database/sql.ts";

/**
 * Before there was a trash, companies could have the status "archived". This runs each time the file is opened, because
 * an earlier release may have been used again and can still set it.
 */
export function migrateLegacyArchivedLifecycleToTrash(db: CachedStatementDatabase, time: number): void {
  db.transaction(() => {
    const items = db.all<TrashItem>(
      `SELECT 'company' AS entityKind, id AS entityId, public_id AS publicId, ? AS reason
       FROM companies c WHERE ${active("c")} AND lifecycle_status = 'archived'`,
      ARCHIVED_REASON,
    );
    if (items.length === 0) return;
    const publicId = `legacy-archived-lifecycle-${randomUUID()}`;
    moveToTrash(db, { publicId, rules: ["legacyArchivedStatus"], time }, items);
    db.run("UPDATE companies SET lifecycle_status = 'lost' WHERE cleanup_job_id = ?", publicId);
  });
}
