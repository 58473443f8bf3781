import { resolveModelCapabilityProfile } from "../../../runtime/models/capabilities/capabilityProfile.ts";
import { resolveOpenAIBaseUrl } from "../../../runtime/models/catalogue/builtinProviders.ts";
import { hostOf } from "../../../runtime/models/catalogue/hostOf.ts";
import { anthropic } from "../../../runtime/models/catalogue/providers/anthropic.ts";
import { codeIn, messageIn } from "../../../runtime/models/streaming/failures.ts";
import { jsonIn } from "../../../shared/looseValues.ts";
import type { ApiFormat, ProviderConfig, ProviderModel } from "../../../shared/providers.ts";
import { getDesktopFetch } from "../../shell/api/proxyFetch.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { hasWord, makesOnlyPictures } from "./chatModels.ts";
import { explanationOf, friendlyFailure, inWords } from "./friendlyError.ts";
import { catalogProviders, modelFromId } from "./providerCatalog.ts";

const TIMEOUT_MS = 15_000;

/**
 * Models whose id contains one of these words cannot chat, and are left out of the list. Picture models stay in it,
 * since the agent can draw with them.
 */
const chatlessModels = [
  ...["embed", "bge-", "rerank", "moderation", "babbage", "davinci"],
  ...["whisper", "tts", "transcribe", "speech", "realtime", "-asr", "cosyvoice", "sensevoice"],
  ...["sora", "seedance", "t2v", "i2v"],
];

export type ModelListResult = { success: true; models: ProviderModel[] } | { success: false; error: string };

/** Asks a provider's endpoint for its list of models. Never rejects: a failure is returned with a text for the user. */
export async function fetchProviderModels(
  baseUrl: string,
  apiKey: string,
  apiFormat: ApiFormat,
  identity: Partial<Pick<ProviderConfig, "id" | "name" | "baseUrl">> = {},
): Promise<ModelListResult> {
  const texts = getI18n().settings.modelList;
  const root = resolveOpenAIBaseUrl(baseUrl);
  if (!URL.canParse(root)) return failure(inWords("models.invalidAddress", { address: baseUrl }));
  const placeOf = placesAt(root);
  try {
    const fetchOutside = await getDesktopFetch();
    const response = await fetchOutside(`${root}/models`, {
      headers: keyHeaders(root, apiKey.trim()),
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    const body = await response.text();
    if (!response.ok) return failure(explainRefusal(response.status, body));

    const answer = jsonIn(body);
    if (answer === undefined) {
      const isWebPage = /^\s*<(!doctype html|html)\b/i.test(body);
      const prefix = apiFormat === "openai-responses" ? "Responses API " : "";
      return failure(format(isWebPage ? texts.webPage : texts.notJson, { format: prefix }));
    }
    const entries = (answer as { data?: unknown } | null)?.data;
    if (!Array.isArray(entries)) return failure(texts.notStandard);
    return {
      success: true,
      models: entries
        .filter((entry) => typeof entry?.id === "string" && !hasWord(entry.id, chatlessModels))
        .sort((one, other) => placeOf(one.id) - placeOf(other.id))
        .map((entry) => ({
          ...modelFromId(entry.id),
          capabilityProfile: resolveModelCapabilityProfile(entry.id, {
            provider: { baseUrl, ...identity },
            metadata: entry,
            tavoWebSearchAvailable: false,
          }),
        })),
    };
  } catch (error) {
    if (error instanceof DOMException && error.name === "TimeoutError")
      return failure(inWords("models.timeout"));
    return failure(friendlyFailure(error));
  }
}

function keyHeaders(root: string, apiKey: string): Record<string, string> {
  if (!apiKey) return {};
  // Anthropic's list of models wants the key in a header of its own.
  if (hostOf(root) === hostOf(anthropic.baseUrl)) {
    return { "x-api-key": apiKey, "anthropic-version": "2023-06-01" };
  }
  return { Authorization: `Bearer ${apiKey}` };
}

function failure(error: string): ModelListResult {
  return { success: false, error };
}

/**
 * Returns a function that gives a model's place in the list: first the models that we recommend, then the others in
 * their old order, picture models last. New chats use the first model, and a vendor's own list often begins with its
 * oldest.
 */
function placesAt(root: string): (modelId: string) => number {
  const [, preset] = catalogProviders.find(([, { baseUrl }]) => resolveOpenAIBaseUrl(baseUrl) === root) ?? [];
  const recommended = preset?.models.map(({ id }) => id) ?? [];
  return (modelId) => {
    if (makesOnlyPictures(modelId)) return recommended.length + 1;
    return recommended.includes(modelId) ? recommended.indexOf(modelId) : recommended.length;
  };
}

/** Why the endpoint has refused. Known reasons are given in our own words, since endpoints answer in any language. */
function explainRefusal(status: number, body: string): string {
  // A body that isn't JSON, such as "404 page not found", says no more than the status.
  const reason = jsonIn(body) === undefined ? undefined : messageIn(body);
  if (!reason && [403, 404].includes(status)) return getI18n().settings.modelList.unsupported;
  const said = reason ?? `HTTP ${status}`;
  return explanationOf(said, codeIn(body)) ?? said;
}
