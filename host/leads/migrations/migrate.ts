import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { migrateFullTextSearch } from "../database/fullText.ts";
import { INDEXES } from "../database/indexes.ts";
import { TABLES } from "../database/tables.ts";
import type { Clock } from "../database/values.ts";
import { LeadIngestion } from "../ingest/LeadIngestion.ts";
import { createAgentViews } from "../views/agentViews.ts";
import { addMissingColumns } from "./addedColumns.ts";
import { backfillMapCompanyFields } from "./backfillMapCompanyFields.ts";
import { correctIdentities } from "./correctIdentities.ts";
import { LeadBatchConsolidationService } from "./LeadBatchConsolidationService.ts";
import { LeadCustomsDataRepairService } from "./LeadCustomsDataRepairService.ts";
import { LeadPresentationMigrationService } from "./LeadPresentationMigrationService.ts";
import { migrateLegacyArchivedLifecycleToTrash } from "./migrateLegacyArchivedLifecycleToTrash.ts";
import { migrateSearchTasks } from "./migrateSearchTasks.ts";
import { schemaVersion } from "./schemaVersion.ts";

/**
 * Brings a new file, or one of any earlier layout, to version 9, and repairs what a crash or new customs data has
 * left. Each step is one transaction and sees for itself whether it has work, so an open that was cut off goes on
 * at the next. In a file that is up to date not one byte changes.
 */
export function migrate(db: CachedStatementDatabase, now: Clock): void {
  db.transaction(() => {
    db.exec(TABLES);
    const { mapColumnsAdded } = addMissingColumns(db);
    db.exec(INDEXES);
    // An earlier version kept every mail to people who are no customers, where nobody could see or delete them.
    db.exec(`DROP TABLE IF EXISTS mails_to_strangers; DROP VIEW IF EXISTS agent_lead_outreach;
      DROP INDEX IF EXISTS ix_channels_mail_domain`);
    // With the columns, or after a crash between the two nothing would tell that they are still empty.
    if (mapColumnsAdded || schemaVersion(db) < 6) backfillMapCompanyFields(db);
  });
  migrateSearchTasks(db);
  migrateFullTextSearch(db);
  migrateLegacyArchivedLifecycleToTrash(db, now());
  createAgentViews(db);
  new LeadBatchConsolidationService(db).migrate();
  new LeadPresentationMigrationService(db).migrate();
  correctIdentities(db);
  new LeadIngestion(db, now).failInterruptedRuns();
  new LeadCustomsDataRepairService(db, now()).repair();
}
