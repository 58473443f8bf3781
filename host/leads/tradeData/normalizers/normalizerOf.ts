import { companyDiscoveryNormalizer } from "./companyDiscoveryNormalizer.ts";
import { contactLookupNormalizer } from "./contactLookupNormalizer.ts";
import { shippingNormalizer, tradeNormalizer } from "./customsNormalizers.ts";
import type { Normalizer } from "./sourceValues.ts";

const NORMALIZERS: [Normalizer, tools: string[]][] = [
  [
    companyDiscoveryNormalizer,
    ["tavo_search_pro", "tavo_map_pro", "tavo_sns_search", "extract_contacts", "sns_domain_query"],
  ],
  [
    contactLookupNormalizer,
    ["contact_by_company", "contact_by_domain", "contact_by_domains", "contact_by_linkedin"],
  ],
  [
    tradeNormalizer,
    [
      "query_hs_product",
      "query_importer",
      "query_exporter",
      "query_recent_trade",
      "query_trade_intelligence",
    ],
  ],
  [shippingNormalizer, ["query_shipping"]],
];

/** Undefined for a tool that finds neither companies nor contacts. */
export function normalizerOf(toolName: string): Normalizer | undefined {
  return NORMALIZERS.find(([, tools]) => tools.includes(toolName))?.[0];
}
