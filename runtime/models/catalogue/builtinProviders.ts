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

/** Providers that are called with their own model definitions when a base URL lies on their host. */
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

/** These serve two wire formats on one host, and the catalogue knows only this one. */
const onlyBelowAnthropic: readonly CatalogueProvider[] = [minimaxChina, minimax];

/**
 * The built-in provider that a configured one really is. Its base URL decides: a relay is an endpoint of its own
 * whatever it is called, since nobody can know how it speaks. Only the ChatGPT subscription goes by name too, where
 * there is no address: many a relay is named after it.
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
 * The address below which an OpenAI-style server has "/chat/completions", "/responses" and "/models". People
 * paste a whole endpoint, only the host, or leave out how the address begins.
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

/** Servers on the user's own machine or network have no certificate. */
function usualSchemeOf(address: string): "http" | "https" {
  return /^(localhost|[\d.]+)([:/]|$)/i.test(address) ? "http" : "https";
}
