import type { ProviderConfig } from "../../../shared/providers.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { friendlyError } from "./friendlyError.ts";

export interface HealthResult {
  success: boolean;
  latencyMs: number;
  /** In the user's words; with a failure only. */
  error?: string;
}
export async function checkProviderHealth(provider: ProviderConfig): Promise<HealthResult> {
  if (!provider.models[0])
    return { success: false, latencyMs: 0, error: friendlyError("No model available for testing") };
  return { success: false, latencyMs: 0, error: getI18n().settings.validationFailed };
}
