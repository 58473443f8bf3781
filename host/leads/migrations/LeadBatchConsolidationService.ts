/*
 * Merges the search tasks that share a conversation and a message into one. For each such turn,
 * one task is kept, the discovery runs of the others move to it, and the others point to it
 * through `merged_into_id`. Title, keywords, region and times are then derived again from the
 * whole group, which requires that the runs have moved first.
 */
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import type { SearchTaskRow } from "../database/rows.ts";
import { distinctTexts, parseJsonStrings } from "../database/values.ts";
import { keywordColumns, SearchTaskWriter } from "../ingest/SearchTaskWriter.ts";
import { LeadBatchTitleBuilder } from "../rules/LeadBatchTitleBuilder.ts";
import { upgradeTo } from "./schemaVersion.ts";

/** Upgrades a file to version 7: one turn of a conversation is one search batch. Before, each tool call was one. */
export class LeadBatchConsolidationService {
  readonly #db: CachedStatementDatabase;
  readonly #titles = new LeadBatchTitleBuilder();

  constructor(db: CachedStatementDatabase) {
    this.#db = db;
  }

  migrate(): void {
    upgradeTo(this.#db, 7, () => {
      // Tasks without a conversation or message id are left alone. A turn with a single task is
      // still processed and gets its new key and title.
      const turns = this.#db.all<{ conversation_id: string; message_id: string }>(
        `SELECT conversation_id, message_id FROM lead_search_tasks WHERE conversation_id <> '' AND message_id <> ''
         GROUP BY 1, 2 ORDER BY min(started_at), min(id)`,
      );
      for (const turn of turns) this.#consolidateGroup(turn.conversation_id, turn.message_id);
    });
  }

  #consolidateGroup(conversationId: string, messageId: string): void {
    const db = this.#db;
    const batches = db.all<SearchTaskRow>(
      `SELECT * FROM lead_search_tasks WHERE conversation_id = ? AND message_id = ?
       ORDER BY task_key GLOB 'legacy:*', started_at, id`,
      conversationId,
      messageId,
    );
    // GLOB yields 0 or 1, so tasks without a "legacy:" key sort first and the earliest of them is
    // kept.
    const [canonical, ...aliases] = batches;
    if (!canonical) return;
    for (const alias of aliases) {
      db.run("UPDATE discovery_runs SET task_id = ? WHERE task_id = ?", canonical.id, alias.id);
      db.update("lead_search_tasks", alias.id, { merged_into_id: canonical.id });
    }

    const keywords = batches.flatMap((batch) => parseJsonStrings(batch.keywords_json));
    // The longest label wins: of "Berlin" and "Berlin, Germany", the second is kept.
    const [region = null] = distinctTexts(batches.map((batch) => batch.region_label)).sort(
      (a, b) => b.length - a.length,
    );
    const [userRequest = null] = distinctTexts(batches.map((batch) => batch.user_request));
    const sources = db.column<string>(
      "SELECT source_channel FROM discovery_runs WHERE task_id = ? ORDER BY id",
      canonical.id,
    );
    const times = db.one<{ first: number | null; last: number | null }>(
      "SELECT min(started_at) AS first, max(ifnull(completed_at, started_at)) AS last FROM discovery_runs WHERE task_id = ?",
      canonical.id,
    );
    const key = `turn:${conversationId}:${messageId}`;
    // The turn's key is taken only if no task holds it yet; otherwise the kept task retains its
    // own.
    db.update("lead_search_tasks", canonical.id, {
      task_key: db.count("lead_search_tasks WHERE task_key = ?", key) === 0 ? key : canonical.task_key,
      title: this.#titles.build({ userRequest, keywords, region, sources }),
      user_request: userRequest ?? canonical.user_request,
      ...keywordColumns(keywords),
      region_label: region ?? canonical.region_label,
      merged_into_id: null,
      started_at: times.first ?? canonical.started_at,
    });
    // The recount comes last, when the kept task already owns all runs of the turn.
    new SearchTaskWriter(db).recount(canonical.id, times.last ?? canonical.updated_at);
  }
}
