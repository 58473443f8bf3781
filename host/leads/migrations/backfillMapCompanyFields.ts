import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { clean, nullableJson, nullableNumber, nullableText, parseJsonRecord } from "../database/values.ts";
import { EntityWriter } from "../ingest/EntityWriter.ts";
import type { LeadChannelCandidate } from "../ingest/records.ts";
import { splitValues } from "../rules/LeadChannelPresentationService.ts";
import { MapLocationResolver } from "../rules/MapLocationResolver.ts";

const CHANNEL_FIELDS = [
  ["Email", "email", "email"],
  ["Phone", "phone", "phone"],
  ["Tel", "phone", "phone"],
  ["Fax", "phone", "fax"],
  ["Linkedin", "linkedin", "social"],
  ["Facebook", "facebook", "social"],
  ["Twitter", "twitter", "social"],
  ["Instagram", "instagram", "social"],
  ["Youtube", "youtube", "social"],
  ["Pinterest", "pinterest", "social"],
  ["Skype", "skype", "messaging"],
] as const;

/**
 * Earlier versions kept most data of the map service only in the raw records. This copies it to the companies. The
 * caller holds the transaction.
 */
export function backfillMapCompanyFields(db: CachedStatementDatabase): void {
  const entities = new EntityWriter(db);
  // Oldest first, so that the newest value of each field stays.
  const records = db.all<{ company_id: number; observed_at: number; payload_json: string | null }>(
    `SELECT company_id, observed_at, payload_json FROM source_records
     WHERE source_channel = 'map' AND company_id IS NOT NULL ORDER BY observed_at, id`,
  );
  for (const { company_id, observed_at, payload_json } of records) {
    const record = parseJsonRecord(payload_json);
    const columns = companyColumns(record);
    const takeNewer = Object.keys(columns).map((column) => `${column} = ifnull(?, ${column})`);
    db.run(
      `UPDATE companies SET ${takeNewer.join(", ")} WHERE id = ?`,
      ...Object.values(columns),
      company_id,
    );
    entities.upsertChannels(company_id, null, channelsOf(record), observed_at + 1);
  }
}

function companyColumns(record: Record<string, unknown>) {
  const location = new MapLocationResolver().resolve(record);
  return {
    address: nullableText(record.Address),
    country_code: nullableText(location.countryCode),
    province: nullableText(location.province),
    city: nullableText(location.city),
    latitude: nullableNumber(record.Lat),
    longitude: nullableNumber(record.Lng),
    rating: nullableNumber(record.Rating),
    review_count: nullableNumber(record.ReviewCount ?? record.reviewCount),
    categories: nullableText(record.Types),
    opening_hours_json: nullableJson(record.OpenHours),
    map_place_id: nullableText(record.PlaceId),
    logo_url: nullableText(record.PhotoUrl),
  };
}

function channelsOf(record: Record<string, unknown>): LeadChannelCandidate[] {
  return [
    ...CHANNEL_FIELDS.flatMap(([field, namespace, kind]) =>
      splitValues(clean(record[field])).map((value, index) => ({
        namespace,
        kind,
        value,
        isPrimary: index === 0,
      })),
    ),
    { namespace: "google_maps", kind: "place_id", value: clean(record.PlaceId), isPrimary: true },
  ];
}
