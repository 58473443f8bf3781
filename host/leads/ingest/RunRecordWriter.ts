import { randomUUID } from "node:crypto";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { nullableNumber, nullableText, safeJson } from "../database/values.ts";
import { fingerprint, normalizeText } from "../rules/identity.ts";
import type {
  CustomsPartyCandidate,
  CustomsRecord,
  LeadAnalysisSnapshot,
  LeadShippingCandidate,
  LeadTradeCandidate,
  SourceRecord,
} from "./records.ts";

export type RecordKind = "company" | "contact" | "trade" | "shipping";

/** The row ids of the companies on the two sides of a trade or shipping record. */
export interface TradeParties {
  importerId: number | null;
  exporterId: number | null;
}

/**
 * Stores what a search run has found besides companies and contacts: the raw records, trades, shipments, analyses, and
 * companies in customs data that the user still has to confirm. The caller holds the transaction.
 */
export class RunRecordWriter {
  readonly #db: CachedStatementDatabase;
  readonly #run: { id: number; sourceChannel: string };
  readonly #time: number;

  constructor(db: CachedStatementDatabase, run: { id: number; sourceChannel: string }, time: number) {
    this.#db = db;
    this.#run = run;
    this.#time = time;
  }

  insertSourceRecord(
    kind: RecordKind,
    record: SourceRecord,
    companyId: number | null,
    contactId?: number,
  ): void {
    const row = {
      run_id: this.#run.id,
      record_index: record.sourceIndex,
      record_kind: kind,
      source_channel: this.#run.sourceChannel,
      source_external_id: nullableText(record.externalId),
      record_fingerprint: fingerprint(record.raw),
      company_id: companyId,
      contact_id: contactId ?? null,
      resolution_status: "resolved",
      match_score: 1,
      payload_json: safeJson(record.raw),
      observed_at: this.#time,
    };
    this.#db.upsert("source_records", row, "DO NOTHING");
  }

  upsertTrade(trade: LeadTradeCandidate, parties: TradeParties): void {
    const { importerName, exporterName, tradeDate, hsCode, productDescription, amount, quantity } = trade;
    const identity = [importerName, exporterName, tradeDate, hsCode, productDescription, amount, quantity];
    this.#upsertCustomsRecord("trade_transactions", trade, identity, parties, {
      trade_date: nullableText(tradeDate),
      hs_description: nullableText(trade.hsDescription),
      amount: nullableNumber(amount),
      currency: nullableText(trade.currency),
      quantity_unit: nullableText(trade.quantityUnit),
      weight_unit: nullableText(trade.weightUnit),
      importer_country: nullableText(trade.importerCountry),
      exporter_country: nullableText(trade.exporterCountry),
    });
  }

  upsertShipping(shipping: LeadShippingCandidate, parties: TradeParties): void {
    const { billingNo, containerNumber, importerName, exporterName, shippingDate } = shipping;
    const identity = [billingNo, containerNumber, importerName, exporterName, shippingDate];
    this.#upsertCustomsRecord("shipping_records", shipping, identity, parties, {
      billing_no: nullableText(billingNo),
      container_number: nullableText(containerNumber),
      shipping_date: nullableText(shippingDate),
      vessel_name: nullableText(shipping.vesselName),
      flight_no: nullableText(shipping.flightNo),
      carrier: nullableText(shipping.carrier),
      transport_type: nullableText(shipping.transportType),
      local_port: nullableText(shipping.localPort),
      foreign_port: nullableText(shipping.foreignPort),
      fob: nullableNumber(shipping.fob),
      cif: nullableNumber(shipping.cif),
    });
  }

  insertSnapshot(companyId: number | null, snapshot: LeadAnalysisSnapshot): void {
    this.#db.insert("trade_analysis_snapshots", {
      run_id: this.#run.id,
      company_id: companyId,
      analysis_type: snapshot.analysisType,
      period_start: nullableText(snapshot.periodStart),
      period_end: nullableText(snapshot.periodEnd),
      metrics_json: safeJson(snapshot.metrics),
      captured_at: this.#time,
    });
  }

  /** A company that several records of the run name becomes one candidate, with the fullest address that they give. */
  stageCandidate(party: CustomsPartyCandidate, publicId: string = randomUUID()): void {
    const row = {
      public_id: publicId,
      run_id: this.#run.id,
      // Importer and exporter come from the same customs record, but need different indexes: both may become source
      // records of this run.
      source_index: 2 * party.sourceIndex + (party.role === "exporter" ? 1 : 0),
      company_name: party.companyName,
      normalized_name: normalizeText(party.companyName),
      role: party.role,
      country_code: nullableText(party.countryCode),
      province: nullableText(party.province),
      city: nullableText(party.city),
      address: nullableText(party.address),
      external_id: nullableText(party.externalId),
      evidence_json: safeJson(party.evidence),
      status: "pending",
      created_at: this.#time,
    };
    this.#db.upsert(
      "lead_customs_candidates",
      row,
      `(run_id, normalized_name, role) DO UPDATE SET
         country_code = ifnull(excluded.country_code, country_code),
         province = ifnull(excluded.province, province),
         city = ifnull(excluded.city, city),
         address = iif(length(excluded.address) > length(ifnull(address, '')), excluded.address, address),
         evidence_json = excluded.evidence_json`,
    );
  }

  /** `identity` holds the values that tell records apart if the source gives them no id. */
  #upsertCustomsRecord(
    table: string,
    record: CustomsRecord,
    identity: unknown[],
    { importerId, exporterId }: TradeParties,
    ownColumns: Record<string, string | number | null>,
  ): void {
    const row = {
      source_channel: this.#run.sourceChannel,
      record_key: record.externalId || fingerprint(identity),
      source_external_id: nullableText(record.externalId),
      importer_name_raw: nullableText(record.importerName),
      exporter_name_raw: nullableText(record.exporterName),
      importer_company_id: importerId,
      exporter_company_id: exporterId,
      origin_country: nullableText(record.originCountry),
      hs_code: nullableText(record.hsCode),
      product_description: nullableText(record.productDescription),
      quantity: nullableNumber(record.quantity),
      weight: nullableNumber(record.weight),
      ...ownColumns,
      raw_json: safeJson(record.raw),
      first_seen_at: this.#time,
      last_seen_at: this.#time,
    };
    this.#db.upsert(
      table,
      row,
      `(source_channel, record_key) DO UPDATE SET
         importer_company_id = ifnull(excluded.importer_company_id, importer_company_id),
         exporter_company_id = ifnull(excluded.exporter_company_id, exporter_company_id),
         raw_json = excluded.raw_json,
         last_seen_at = excluded.last_seen_at`,
    );
  }
}
