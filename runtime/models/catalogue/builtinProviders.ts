import type { CatalogueProvider } from "./catalogueProvider.ts";
import { hostOf } from "./hostOf.ts";
import { cerebras } from "./providers/cerebras.ts";
import { deepseek } from "./providers/deepseek.ts";
import { fireworks } from "./providers/fireworks.ts";
import { google } from "./providers/google.ts";
import { groq } from "./providers/groq.ts";
import { minimax, minimaxChina } from "./providers/minimax.ts";
import { mistral } from "./providers/mistral.ts";
import { moonshot, moonshotChina } from "./providers/moonshot.ts";
import { openai, openaiCodex } from "./providers/openai.ts";
import { openrouter } from "./providers/openrouter.ts";
import { together } from "./providers/together.ts";
import { xai } from "./providers/xai.ts";
import { xiaomi } from "./providers/xiaomi.ts";

/** Providers by host. If a base URL lies on one, its models are called as the catalogue describes them. */
const byHost = new Map(
  [
    openai,
    deepseek,
    openrouter,
    moonshotChina,
    moonshot,
    xiaomi,
    minimaxChina,
    minimax,
    xai,
    groq,
    cerebras,
    together,
    mistral,
    fireworks,
    google,
  ].map((provider) => [hostOf(provider.baseUrl), provider]),
);
const chatGptHost = hostOf(openaiCodex.baseUrl);
const openAiHost = hostOf(openai.baseUrl);

/** These providers serve two wire formats on one host. The catalogue only describes the one below "/anthropic". */
const onlyBelowAnthropic: readonly CatalogueProvider[] = [minimaxChina, minimax];

/**
 * The built-in provider behind a configured one. The base URL decides: a relay counts as an endpoint of its own,
 * whatever its name, since nobody can know how it speaks. The ChatGPT subscription is also recognised by its id, and by
 * its name if there is no address. With an address the name tells nothing, because many relays are named after that
 * subscription.
 */
export function resolveRuntimeBuiltinProviderId(input: {
  providerId?: string | undefined;
  providerName?: string | undefined;
  baseUrl?: string | undefined;
}): string | undefined {
  const { providerId = "", providerName = "", baseUrl = "" } = input;
  const host = hostOf(baseUrl);
  const isSubscription =
    providerId.trim().toLowerCase() === openaiCodex.id ||
    host === chatGptHost ||
    (!baseUrl.trim() && /\bcodex\b/i.test(providerName));
  if (isSubscription) return openaiCodex.id;
  const provider = host ? byHost.get(host) : undefined;
  if (!provider) return undefined;
  if (onlyBelowAnthropic.includes(provider) && !/\/anthropic\/?$/i.test(baseUrl)) return undefined;
  return provider.id;
}

/** The id under which a custom endpoint is registered. */
export function sanitizeRuntimeProviderId(value: string): string {
  const cleaned = value
    .replace(/[^A-Za-z0-9._-]/g, "-")
    .replace(/-+/g, "-")
    .slice(0, 48);
  return `tavo-${cleaned || "custom"}`;
}

export function isOfficialOpenAIBaseUrl(baseUrl: string): boolean {
  return hostOf(baseUrl) === openAiHost;
}

/** Whether the endpoint is the one that a ChatGPT subscription pays for. */
export function isChatGptHost(host: string): boolean {
  return host === chatGptHost || host.endsWith(`.${chatGptHost}`);
}

/**
 * The address below which an OpenAI-style server has "/chat/completions", "/responses" and "/models". It accepts what
 * people paste: a whole endpoint, only the host, or an address without "https://".
 */
export function resolveOpenAIBaseUrl(baseUrl: string, defaultPath = "/v1"): string {
  // Chinese keyboards write "：" and "／".
  const typed = baseUrl.normalize("NFKC").trim();
  const url = URL.parse(/^https?:\/\//i.test(typed) ? typed : `${usualSchemeOf(typed)}://${typed}`);
  if (!url) return typed;
  const path = url.pathname
    .replace(/\/+$/, "")
    .replace(/\/((chat\/)?completions|responses|messages|models)$/, "")
    .replace(/\/+$/, "");
  return url.origin + (path || defaultPath);
}

/** Servers on the user's own machine or network usually have no certificate, so "http" is assumed for them. */
function usualSchemeOf(address: string): "http" | "https" {
  return /^(localhost|[\d.]+)([:/]|$)/i.test(address) ? "http" : "https";
}
