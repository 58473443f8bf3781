import { randomUUID } from "node:crypto";
import { normalizeDomain } from "../../../shared/leads/keys.ts";
import { ownDomain } from "../../../shared/leads/sharedHosts.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { CHANNEL_IDENTITY } from "../database/indexes.ts";
import { OUT_OF_TRASH } from "../database/sql.ts";
import { nullableJson, nullableNumber, nullableText } from "../database/values.ts";
import { storedCountry } from "../rules/countries.ts";
import { normalizeChannel, normalizeText } from "../rules/identity.ts";
import type { CompanyFacts, ContactFacts, LeadChannelCandidate } from "./records.ts";

export interface StoredEntity {
  id: number;
  publicId: string;
}

export type UpsertedEntity = StoredEntity & { created: boolean };

/** Kinds of channel that identify a person, whichever company a source names for him. */
const STABLE_KINDS = new Set([
  "email",
  "person_profile",
  "profile_id",
  "people_info_id",
  "member_id",
  "mobile",
  "phone",
]);

/** The shared mailbox of a company, such as "info@". Sources list it for each of its people. */
const COMPANY_MAILBOX =
  /^(info|e?mail|office|contact|hello|sales|export|import|purchasing|procurement|marketing|service|support|admin|enquir(y|ies)|inquir(y|ies)|kontakt|einkauf|vertrieb|verkauf|contacto|ventas|compras|comercial|contato|vendas|commerciale?|achats?|vendite|acquisti|biuro|zakupy|obchod|satis|bilgi|post|geral)@/;

/**
 * Decides whether a search has found a known company, contact or channel again, and what the new result may change. The
 * caller holds the transaction.
 */
export class EntityWriter {
  readonly #db: CachedStatementDatabase;

  constructor(db: CachedStatementDatabase) {
    this.#db = db;
  }

  /**
   * Finds a company by its domain, otherwise by name and country. Two companies of the same name are different if their
   * domains or map places differ. Companies in the trash are found, too.
   */
  findCompany(facts: CompanyFacts, { domain, nameKey } = companyKeys(facts)): StoredEntity | undefined {
    const select = "SELECT id, public_id AS publicId FROM companies WHERE merged_into_id IS NULL";
    return (
      (domain ? this.#db.get(`${select} AND primary_domain = ?`, domain) : undefined) ??
      this.#db.get(
        `${select} AND normalized_name = ? AND lower(ifnull(country_code, '')) = lower(?)
           AND ${mayBe("primary_domain")} AND ${mayBe("map_place_id")} ORDER BY id`,
        nameKey,
        storedCountry(facts.countryCode) ?? "",
        domain,
        domain,
        facts.mapPlaceId ?? "",
        facts.mapPlaceId ?? "",
      )
    );
  }

  /** A company found again gets its new name and leaves the trash. Its other details are only filled where empty. */
  upsertCompany(facts: CompanyFacts, time: number): UpsertedEntity {
    const keys = companyKeys(facts);
    const { domain, name, nameKey } = keys;
    if (!nameKey) throw new Error("Company candidate has no identity");
    const details = companyDetails(facts, domain);
    const found = this.findCompany(facts, keys);
    if (!found) return this.#insert("companies", { name, normalized_name: nameKey, ...details }, time);

    // Reading a firm's web site must not turn "Acme GmbH" into "acme.de".
    const renames = !domain || normalizeDomain(name) !== domain;
    const fillGaps = Object.keys(details).map((column) => `${column} = ifnull(nullif(${column}, ''), ?)`);
    this.#db.run(
      `UPDATE companies SET
         name = iif(?1 OR ifnull(name, '') = '', ?2, name),
         normalized_name = iif(?1 OR ifnull(normalized_name, '') = '', ?3, normalized_name),
         last_discovered_at = ?4, updated_at = ?4, ${OUT_OF_TRASH}, ${fillGaps.join(", ")}
       WHERE id = ?`,
      Number(renames),
      name,
      nameKey,
      time,
      ...Object.values(details),
      found.id,
    );
    return { ...found, created: false };
  }

  /**
   * Finds a contact by a channel that identifies a person, otherwise by name and position within the company. If the
   * answer that is stored at `time` has one mail address for two names, these are colleagues with a common mailbox.
   */
  findContact(companyId: number, facts: ContactFacts, time: number): StoredEntity | undefined {
    const nameKey = normalizeText(facts.fullName);
    for (const { namespace, kind, value } of facts.channels) {
      if (!STABLE_KINDS.has(kind)) continue;
      const normalized = normalizeChannel(kind, value);
      // Colleagues share the company's phone number and mailbox, so with these the name has to match, too.
      const isShared = kind === "phone" || (kind === "email" && COMPANY_MAILBOX.test(normalized));
      const found = this.#db.get<StoredEntity>(
        `SELECT p.id, p.public_id AS publicId FROM entity_channels ch JOIN contacts p ON p.id = ch.contact_id
         WHERE ch.normalized_value = ? AND ch.namespace = ? AND ch.kind IN (?, 'bounced') AND p.merged_into_id IS NULL
           AND (p.normalized_name = ? OR (? = 0 AND p.last_discovered_at IS NOT ?))
         ORDER BY p.normalized_name = ? DESC`,
        normalized,
        namespace,
        kind,
        nameKey,
        Number(isShared),
        kind === "email" ? time : 0,
        nameKey,
      );
      if (found) return found;
    }
    const position = facts.position?.toLowerCase() ?? "";
    const namesake = this.#db
      .all<StoredEntity & { position: string | null }>(
        `SELECT id, public_id AS publicId, position FROM contacts
         WHERE company_id = ? AND merged_into_id IS NULL AND normalized_name = ? ORDER BY id`,
        companyId,
        nameKey,
      )
      // Compared here, not in SQL, because SQLite doesn't know that "É" is the capital of "é".
      .find((contact) => (contact.position?.toLowerCase() ?? "") === position);
    return namesake && { id: namesake.id, publicId: namesake.publicId };
  }

  /**
   * Adds a contact, or updates a known one: people get other positions, so newer details replace older ones. A contact
   * who is already stored with another company stays there.
   */
  upsertContact(companyId: number, facts: ContactFacts, time: number): UpsertedEntity {
    const columns = contactColumns(facts);
    const found = this.findContact(companyId, facts, time);
    if (!found) return this.#insert("contacts", { company_id: companyId, ...columns }, time);
    const takeNewer = Object.keys(columns).map((column) => `${column} = ifnull(?, ${column})`);
    this.#db.run(
      `UPDATE contacts SET last_discovered_at = ?1, updated_at = ?1, ${takeNewer.join(", ")} WHERE id = ?`,
      time,
      ...Object.values(columns),
      found.id,
    );
    return { ...found, created: false };
  }

  /**
   * Several companies can have the same number or address. But a contact's channel is stored only once, whichever
   * company a source names for the contact. Sources go on listing an address for years after its mails have begun to come
   * back, so it is not added again.
   */
  upsertChannels(
    companyId: number,
    contactId: number | null,
    channels: LeadChannelCandidate[],
    time: number,
  ): void {
    for (const { namespace, kind, value, isPrimary, metadata } of channels) {
      const normalized = normalizeChannel(kind, value);
      if (!normalized || this.hasBounced(normalized)) continue;
      this.#db.run(
        UPSERT_CHANNEL,
        time,
        companyId,
        contactId,
        namespace,
        kind,
        value,
        normalized,
        isPrimary ? 1 : 0,
        nullableJson(metadata),
      );
    }
  }

  hasBounced(normalized: string): boolean {
    return this.#db.count("entity_channels WHERE normalized_value = ? AND kind = 'bounced'", normalized) > 0;
  }

  refreshCompanyCounters(companyId: number, time: number): void {
    this.#db.run(
      `UPDATE companies SET
         contact_count = (SELECT count(*) FROM contacts WHERE company_id = ?1 AND merged_into_id IS NULL),
         source_count = (SELECT count(DISTINCT source_channel) FROM source_records WHERE company_id = ?1),
         updated_at = max(updated_at, ?2)
       WHERE id = ?1`,
      companyId,
      time,
    );
  }

  #insert(table: string, columns: Record<string, string | number | null>, time: number): UpsertedEntity {
    const publicId = randomUUID();
    const id = this.#db.insert(table, {
      public_id: publicId,
      ...columns,
      lifecycle_status: "candidate",
      last_discovered_at: time,
      created_at: time,
      updated_at: time,
    });
    return { id, publicId, created: true };
  }
}

/** SQL condition that fails only if both values are known and differ. */
function mayBe(column: string): string {
  return `(? = '' OR ifnull(${column}, '') IN ('', ?))`;
}

const UPSERT_CHANNEL = `
  INSERT INTO entity_channels (first_seen_at, last_seen_at, company_id, contact_id, namespace, kind, raw_value,
    normalized_value, is_primary, metadata_json)
  VALUES (?1, ?1, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT ${CHANNEL_IDENTITY} DO UPDATE SET
    company_id = excluded.company_id,
    raw_value = excluded.raw_value,
    is_primary = max(is_primary, excluded.is_primary),
    metadata_json = ifnull(excluded.metadata_json, metadata_json),
    last_seen_at = excluded.last_seen_at`;

function companyKeys(facts: CompanyFacts) {
  const domain = ownDomain(facts.domain) || ownDomain(facts.websiteUrl);
  const name = nullableText(facts.name) ?? domain;
  return { domain, name, nameKey: normalizeText(name) };
}

function companyDetails(facts: CompanyFacts, domain: string) {
  return {
    primary_domain: domain || null,
    website_url: nullableText(facts.websiteUrl),
    country_code: storedCountry(facts.countryCode),
    province: nullableText(facts.province),
    city: nullableText(facts.city),
    address: nullableText(facts.address),
    industry: nullableText(facts.industry),
    description: nullableText(facts.description),
    founded_on: nullableText(facts.foundedOn),
    employee_count: nullableNumber(facts.employeeCount),
    logo_url: nullableText(facts.logoUrl),
    latitude: nullableNumber(facts.latitude),
    longitude: nullableNumber(facts.longitude),
    categories: nullableText(facts.categories),
    rating: nullableNumber(facts.rating),
    review_count: nullableNumber(facts.reviewCount),
    opening_hours_json: nullableJson(facts.openingHours),
    map_place_id: nullableText(facts.mapPlaceId),
    map_url: nullableText(facts.mapUrl),
  };
}

function contactColumns(facts: ContactFacts) {
  return {
    full_name: facts.fullName,
    normalized_name: normalizeText(facts.fullName),
    first_name: nullableText(facts.firstName),
    last_name: nullableText(facts.lastName),
    occupation: nullableText(facts.occupation),
    position: nullableText(facts.position),
    department: nullableText(facts.department),
    seniority: nullableText(facts.seniority),
    country_code: storedCountry(facts.countryCode),
    location: nullableText(facts.location),
    language: nullableText(facts.language),
    photo_url: nullableText(facts.photoUrl),
  };
}
