/*
 * Turns a configuration of unknown shape, from the account service or from a `model.txt`, into
 * checked values, or refuses it as a whole.
 */
import { isRecord } from "../../../shared/isRecord.ts";
import { textOf } from "../../../shared/looseValues.ts";
import type { EnterpriseModelConfig } from "../../settings/providers/hostedService.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { serviceAddress } from "../../shell/services.ts";

/** Returns undefined when a part of the configuration is missing or invalid. */
export function normalizeEnterpriseConfig(value: unknown): EnterpriseModelConfig | undefined {
  if (!isRecord(value) || !Array.isArray(value.Models)) return undefined;
  const Domain = normalizeDomain(textOf(value.Domain));
  const TokenKey = textOf(value.TokenKey).trim();
  // One unusable name refuses the whole list. Trimming comes before the duplicates are removed, so
  // `"a"` and `" a "` count as one model.
  const models = value.Models.map((model) => textOf(model).trim());
  if (!Domain || !TokenKey || models.length === 0 || models.includes("")) return undefined;
  const { ModelServiceName: name } = value;
  return {
    Domain,
    TokenKey,
    Models: [...new Set(models)],
    ModelServiceName: typeof name === "string" ? name : getI18n().runtime.aiServices.providerEnterprise,
  };
}

function normalizeDomain(text: string): string | undefined {
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return undefined;
  // Old configurations name the maker's own server with `http:`, although it has HTTPS.
  if (url.host === URL.parse(serviceAddress("token") ?? "")?.host) url.protocol = "https:";
  return url.href.replace(/\/$/, "");
}
