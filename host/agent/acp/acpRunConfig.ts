import { join } from "node:path";
import { resolveModelCapabilityProfile } from "../../../runtime/models/capabilities/capabilityProfile.ts";
import { sanitizeRuntimeProviderId } from "../../../runtime/models/catalogue/builtinProviders.ts";
import type { ProviderDefinition } from "../../../runtime/models/types.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { providerSecretName } from "../../../shared/providers.ts";
import type { RunConfiguration, RunProvider } from "../../../shared/run.ts";
import type { Models } from "../../models/createModels.ts";
import type { Secrets } from "../../models/Secrets.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";

export type AcpRunConfig = Pick<
  RunConfiguration,
  "provider" | "model" | "visionInput" | "reasoningSupported"
>;

export interface AcpModelSources {
  agentDirectory: string;
  secrets: Pick<Secrets, "get">;
  models: Pick<Models, "builtin" | "definitions">;
}

const DEFAULT_PROVIDER = "deepseek";
const DEFAULT_MODEL = "deepseek-v4-flash";

/** The model for headless mode: from environment variables, or else the one that the desktop program used last. */
export async function acpRunConfig(sources: AcpModelSources, env = process.env): Promise<AcpRunConfig> {
  const { secrets, models } = sources;
  const defaults = await readPersistedAcpDefaults(sources.agentDirectory);
  const id = env.TAVOAGENT_ACP_PROVIDER ?? defaults.defaultProvider ?? DEFAULT_PROVIDER;
  const model = env.TAVOAGENT_ACP_MODEL ?? defaults.defaultModel ?? DEFAULT_MODEL;
  const definitions: Record<string, ProviderDefinition> = await models.definitions.read().catch(() => ({}));
  const registry = models.builtin.copy();
  for (const [providerId, definition] of Object.entries(definitions)) {
    if (Array.isArray(definition.models)) registry.define(providerId, definition);
  }
  // The provider is used even if it does not list the model. Otherwise its key would be sent to the address of the
  // default provider.
  const known = registry.provider(id) ?? registry.provider(sanitizeRuntimeProviderId(id));
  const found = known && registry.model(known.id, model);
  const format = env.TAVOAGENT_ACP_API_FORMAT || (found?.api.includes("responses") && "openai-responses");
  const secretOf = (providerId: string) => secrets.get(providerSecretName(providerId));
  const ownKey = async () => {
    if (!known) return undefined;
    // For a built-in provider, the agent runtime reads and renews the user's sign-in itself.
    if (models.builtin.provider(known.id)) return definitions[known.id]?.apiKey;
    return (await registry.apiKey(known.id).catch(() => undefined)) || secretOf(id.replace(/^tavo-/, ""));
  };
  const provider: RunProvider = {
    id,
    name: env.TAVOAGENT_ACP_PROVIDER_NAME || known?.name,
    baseUrl:
      env.TAVOAGENT_ACP_BASE_URL ?? (found ?? known ?? registry.provider(DEFAULT_PROVIDER))?.baseUrl ?? "",
    apiKey: env.TAVOAGENT_ACP_API_KEY || secretOf(id) || (await ownKey()) || undefined,
    apiFormat: format === "openai-responses" ? "openai-responses" : "openai-compatible",
  };
  const { visionInput, reasoning } = resolveModelCapabilityProfile(model, { provider });
  return { provider, model, visionInput, reasoningSupported: reasoning !== false };
}

async function readPersistedAcpDefaults(agentDirectory: string) {
  const settings = await readJsonFile(join(agentDirectory, "settings.json")).catch(() => undefined);
  const text = (name: string) =>
    isRecord(settings) && typeof settings[name] === "string" ? settings[name] : undefined;
  return { defaultProvider: text("defaultProvider"), defaultModel: text("defaultModel") };
}
