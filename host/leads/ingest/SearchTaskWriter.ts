import { randomUUID } from "node:crypto";
import { PART_SEPARATOR } from "../../../shared/leads/sources.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import type { SearchTaskRow } from "../database/rows.ts";
import { clean, distinctTexts, nullableText, parseJsonRecord, parseJsonStrings } from "../database/values.ts";
import {
  type SearchMetadata,
  SearchMetadataExtractor,
  searchPoint,
} from "../rules/SearchMetadataExtractor.ts";
import type { StoredEntity } from "./EntityWriter.ts";
import type { LeadIngestContext } from "./records.ts";

/** A map search stores its coordinates as the region until the name of the place is known. */
const COORDINATE_PAIR = /^[+-]?\d+(?:\.\d+)?,\s*[+-]?\d+(?:\.\d+)?$/;

/** SQL that follows FROM: the source records `s` of the search batch with the id `?1`. */
const SOURCES_OF_TASK = "discovery_runs r JOIN source_records s ON s.run_id = r.id AND r.task_id = ?1";

/** Keeps a search batch in step with its runs. The caller holds the transaction. */
export class SearchTaskWriter {
  readonly #db: CachedStatementDatabase;
  readonly #metadata = new SearchMetadataExtractor();

  constructor(db: CachedStatementDatabase) {
    this.#db = db;
  }

  /** Finds or creates the search batch for a new result. The batch is then "running", and no longer in the trash. */
  upsertSearchTask(context: LeadIngestContext, time: number): StoredEntity {
    const metadata = this.#metadata.extract(context.toolName, context.query, context.userRequest);
    const key = clean(context.taskKey) || `standalone:${randomUUID()}`;
    const turn = {
      conversation_id: nullableText(context.conversationId),
      message_id: nullableText(context.messageId),
      loop_id: nullableText(context.loopId),
      user_request: nullableText(context.userRequest),
    };
    const task = this.#db.get<SearchTaskRow>("SELECT * FROM lead_search_tasks WHERE task_key = ?", key);
    if (!task) {
      const publicId = randomUUID();
      const id = this.#db.insert("lead_search_tasks", {
        public_id: publicId,
        task_key: key,
        ...turn,
        ...metadataColumns(metadata),
        status: "running",
        started_at: time,
        updated_at: time,
      });
      return { id, publicId };
    }
    this.#db.update("lead_search_tasks", task.id, {
      conversation_id: task.conversation_id ?? turn.conversation_id,
      message_id: task.message_id ?? turn.message_id,
      loop_id: task.loop_id ?? turn.loop_id,
      user_request: task.user_request ?? turn.user_request,
      title: !task.user_request && turn.user_request ? metadata.title : task.title,
      ...keywordColumns([...parseJsonStrings(task.keywords_json), ...metadata.keywords]),
      region_label: betterRegion(task.region_label, metadata.region),
      country_code: task.country_code ?? metadata.countryCode,
      latitude: task.latitude ?? metadata.latitude,
      longitude: task.longitude ?? metadata.longitude,
      status: "running",
      deleted_at: null,
      deletion_reason: null,
      cleanup_job_id: null,
      updated_at: time,
    });
    return { id: task.id, publicId: task.public_id };
  }

  refreshSearchTaskCounters(taskId: number, time: number): void {
    this.recount(taskId, time);
    this.inferTaskRegion(taskId);
  }

  recount(taskId: number, updatedAt: number): void {
    this.#db.run(
      `UPDATE lead_search_tasks SET
         (run_count, trade_count, completed_at, status) = (
           SELECT count(*), ifnull(sum(r.trade_count), 0), max(r.completed_at),
             CASE WHEN max(r.status = 'running') THEN 'running'
                  WHEN max(r.status = 'completed') THEN 'completed' ELSE 'failed' END
           FROM discovery_runs r WHERE r.task_id = ?1),
         (company_count, contact_count) = (
           SELECT count(DISTINCT s.company_id), count(DISTINCT s.contact_id) FROM ${SOURCES_OF_TASK}
           WHERE ifnull(s.company_id, 0) NOT IN (SELECT id FROM companies WHERE deleted_at IS NOT NULL)),
         updated_at = ?2
       WHERE id = ?1`,
      taskId,
      updatedAt,
    );
  }

  /** Takes from a search batch's results what its queries did not say: the keyword, the coordinates and the region. */
  inferTaskRegion(taskId: number): void {
    const task = this.read(taskId);
    if (!task) return;
    const payloads = this.#db
      .column<string | null>(
        `SELECT payload_json FROM source_records
         WHERE id IN (SELECT s.id FROM ${SOURCES_OF_TASK} ORDER BY s.observed_at DESC LIMIT 20)
         ORDER BY observed_at DESC`,
        taskId,
      )
      .map(parseJsonRecord);
    const keyword = payloads.map((payload) => clean(payload.Keyword)).find(Boolean);
    const point = payloads.map((payload) => searchPoint(payload.SearchLat, payload.SearchLng)).find(Boolean);
    const region = nullableText(task.region_label);
    const hasPlaceName = region && !COORDINATE_PAIR.test(region);
    this.#db.update("lead_search_tasks", taskId, {
      ...keywordColumns([...parseJsonStrings(task.keywords_json), keyword]),
      region_label: hasPlaceName ? region : this.#commonestPlace(taskId) || region,
      latitude: task.latitude ?? point?.latitude ?? null,
      longitude: task.longitude ?? point?.longitude ?? null,
    });
  }

  read(taskId: number): SearchTaskRow | undefined {
    return this.#db.get("SELECT * FROM lead_search_tasks WHERE id = ?", taskId);
  }

  #commonestPlace(taskId: number): string {
    const place = this.#db.get<object>(
      `SELECT c.city, c.province, c.country_code FROM ${SOURCES_OF_TASK} JOIN companies c ON c.id = s.company_id
       WHERE trim(concat(c.city, c.province, c.country_code)) <> ''
       GROUP BY 1, 2, 3 ORDER BY count(*) DESC LIMIT 1`,
      taskId,
    );
    return distinctTexts(Object.values(place ?? {})).join(PART_SEPARATOR);
  }
}

export function metadataColumns(metadata: SearchMetadata) {
  return {
    title: metadata.title,
    ...keywordColumns(metadata.keywords),
    region_label: metadata.region,
    country_code: metadata.countryCode,
    latitude: metadata.latitude,
    longitude: metadata.longitude,
  };
}

export function keywordColumns(texts: (string | undefined)[]) {
  const keywords = distinctTexts(texts);
  return { keyword_text: keywords.join(PART_SEPARATOR) || null, keywords_json: JSON.stringify(keywords) };
}

function betterRegion(stored: string | null, offered: string | null): string | null {
  if (!stored) return offered;
  return COORDINATE_PAIR.test(stored) && offered && /[^\d\s.,-]/.test(offered) ? offered : stored;
}
