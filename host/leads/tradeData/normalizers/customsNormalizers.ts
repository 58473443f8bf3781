import { listOf, recordOf } from "../../../../shared/looseValues.ts";
import type {
  LeadAnalysisSnapshot,
  LeadShippingCandidate,
  LeadTradeCandidate,
} from "../../ingest/records.ts";
import { batchOf, type Fields, firstOfEach, type Normalizer, numberOf, textsOf } from "./sourceValues.ts";

/** The service itself writes "DetaiList". */
const TRADE_LISTS = ["list", "Last20PurchaseList", "ExportDetaiList", "PurchaseDetaiList"];
const TRADE_IDENTITY = ["importer", "exporter", "ymd", "hs_code", "productdesc", "amount"];

export const tradeNormalizer: Normalizer = (payload, query) => {
  const answer = recordOf(payload);
  const rows = TRADE_LISTS.flatMap((name) => listOf(answer[name])).map(recordOf);
  const trades = firstOfEach(
    rows.map(tradeFromRow),
    ({ externalId, raw }) => externalId ?? JSON.stringify(TRADE_IDENTITY.map((key) => recordOf(raw)[key])),
  );
  return batchOf({ trades, snapshots: snapshotsOf(answer, query) });
};

export const shippingNormalizer: Normalizer = (payload) =>
  batchOf({ shipping: listOf(recordOf(payload).ShippingList).map(recordOf).map(shippingFromRow) });

export function tradeFromRow(row: Fields, sourceIndex: number): LeadTradeCandidate {
  const text = textsOf(row);
  return {
    sourceIndex,
    externalId: text("sourceid"),
    importerName: text("importer"),
    exporterName: text("exporter"),
    importerCountry: text("importercountrytag"),
    exporterCountry: text("salescountrytag"),
    originCountry: text("origincountrytag"),
    tradeDate: text("ymd"),
    hsCode: text("hs_code"),
    hsDescription: text("hs_code_description"),
    productDescription: text("productdesc"),
    amount: numberOf(row.amount),
    currency: text("amountcurrency"),
    quantity: numberOf(row.qty),
    quantityUnit: text("qtyunit"),
    weight: numberOf(row.weight),
    weightUnit: text("weightunit"),
    raw: row,
  };
}

export function shippingFromRow(row: Fields, sourceIndex: number): LeadShippingCandidate {
  const text = textsOf(row);
  return {
    sourceIndex,
    externalId: text("Billing_No"),
    billingNo: text("Billing_No"),
    containerNumber: text("Container_Number"),
    importerName: text("Importer"),
    exporterName: text("Exporter"),
    importerCountry: text("Country_of_Importers"),
    exporterCountry: text("Country_of_Exporters", "Sales_Country"),
    originCountry: text("Origin_Country"),
    shippingDate: text("Date"),
    vesselName: text("Vessel_Name"),
    flightNo: text("Flight_No"),
    carrier: text("Carrier"),
    transportType: text("Transport"),
    localPort: text("Local_Port", "Place_Of_Receipt"),
    foreignPort: text("Foreign_Port"),
    hsCode: text("HS_Code"),
    productDescription: text("Product_Desc"),
    quantity: numberOf(row.Quantity),
    weight: numberOf(row.Weight),
    fob: numberOf(row.FOB),
    cif: numberOf(row.CIF),
    raw: row,
  };
}

/** Collects everything in an answer but its trade records, such as totals and statistics. */
function snapshotsOf(answer: Fields, query: Fields): LeadAnalysisSnapshot[] {
  const metrics = Object.entries(answer).filter(([key]) => ![...TRADE_LISTS, "ShippingList"].includes(key));
  if (metrics.length === 0) return [];
  const asked = textsOf(query);
  return [
    {
      analysisType: analysisTypeOf(answer, query),
      periodStart: asked("StartDate"),
      periodEnd: asked("EndDate"),
      companyName: asked("importer", "exporter"),
      metrics: Object.fromEntries(metrics),
    },
  ];
}

function analysisTypeOf(answer: Fields, query: Fields): string {
  if (answer.Top5HsCodeList || answer.MonthList) return "trade_intelligence";
  if (query.importer) return "importer_summary";
  if (query.exporter) return "exporter_summary";
  return query.hs_code_product ? "hs_product_summary" : "trade_summary";
}
