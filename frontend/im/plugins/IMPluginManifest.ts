import { isRecord } from "../../../shared/isRecord.ts";
import { toBase64 } from "../../shell/base64.ts";

/**
 * A platform described as data, in a plugin's `manifest.json`. Where a member is a path, it names a field of a JSON
 * object by its keys, with dots between them. Templates are JSON with "{{names}}" in their texts.
 */
export interface IMPluginManifest {
  platform: string;
  displayName: string;
  shortLabel?: string;
  capabilities: { markdown: boolean; card: boolean; messageUpdate: boolean; connectionType: string };
  maxLength?: number;
  chunkMode?: "newline" | "length";
  auth?: {
    type?: "oauth2_client_credentials" | "basic";
    tokenUrl?: string;
    bodyTemplate?: object;
    tokenPath?: string;
    /** In seconds. */
    expiresPath?: string;
  };
  send?: {
    url: string;
    method?: string;
    headers?: Record<string, string>;
    bodyTemplate: object;
    responseMessageIdPath?: string;
  };
  /** Paths into what the platform posts. */
  inbound?: {
    text: string;
    senderId: string;
    chatId?: string;
    senderName?: string;
    isBotFilter?: string;
    isDirect?: string;
    /** For platforms that name a chat only when it is a group. */
    isDirectAbsent?: string;
  };
  /** Tells the platform where this computer takes its posts. */
  heartbeat?: {
    url: string;
    intervalMs?: number;
    bodyTemplate: object;
    authType?: "basic";
  };
}

/** What the user writes into a plugin's `config.json`. */
export interface IMPluginConfig {
  botId?: string;
  clientId?: string;
  clientSecret?: string;
}

export function valueAt(source: unknown, path: string | undefined): unknown {
  if (!path) return undefined;
  return path
    .split(".")
    .reduce<unknown>(
      (value, key) => (isRecord(value) && Object.hasOwn(value, key) ? value[key] : undefined),
      source,
    );
}

/** In one pass: what a value holds is never taken for a name. Lists stay as they are. */
export function replaceTemplateVars<Template extends object>(
  template: Template,
  variables: Record<string, string>,
): Template {
  const fill = (text: string) =>
    text.replace(/\{\{(\w+)\}\}/g, (whole, name) =>
      Object.hasOwn(variables, name) ? String(variables[name]) : whole,
    );
  const filled = Object.entries(template).map(([key, value]) => {
    if (typeof value === "string") return [key, fill(value)];
    return [key, isRecord(value) ? replaceTemplateVars(value, variables) : value];
  });
  return Object.fromEntries(filled);
}

export function basicAuthorization({ clientId = "", clientSecret = "" }: IMPluginConfig): string {
  return `Basic ${toBase64(new TextEncoder().encode(`${clientId}:${clientSecret}`))}`;
}
