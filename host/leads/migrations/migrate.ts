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
 * Brings a new or older file to version 9, and repairs what a crash or new customs data has left behind. Each step is
 * one transaction and checks whether it has anything to do. So if the program ends half-way, the next start goes on
 * from there. A file that is up to date is not changed at all.
 */
export function migrate(db: CachedStatementDatabase, now: Clock): void {
  db.transaction(() => {
    db.exec(TABLES);
    const { mapColumnsAdded } = addMissingColumns(db);
    db.exec(INDEXES);
    // An earlier version stored every mail to people who are not customers, where nobody could see or delete them.
    db.exec(`DROP TABLE IF EXISTS mails_to_strangers; DROP VIEW IF EXISTS agent_lead_outreach;
      DROP INDEX IF EXISTS ix_channels_mail_domain`);
    // In one transaction with the new columns: after a crash in between, nothing would show that they need filling.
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
