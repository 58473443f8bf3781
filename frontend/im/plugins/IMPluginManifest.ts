import { isRecord } from "../../../shared/isRecord.ts";
import { toBase64 } from "../../shell/base64.ts";

/**
 * The content of a plugin's `manifest.json`, which describes a chat platform as data. A path names a field of a JSON
 * object by its keys, with dots between them. In a template, "{{name}}" stands for a value.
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
    /** Where the answer from `tokenUrl` says how many seconds the token is valid: a path such as "data.expire". */
    expiresPath?: string;
  };
  send?: {
    url: string;
    method?: string;
    headers?: Record<string, string>;
    bodyTemplate: object;
    responseMessageIdPath?: string;
  };
  /** Paths to the fields of a message that the platform posts to this computer. */
  inbound?: {
    text: string;
    senderId: string;
    chatId?: string;
    senderName?: string;
    isBotFilter?: string;
    isDirect?: string;
    /** The path to a field that only messages in groups have. A message without it came in a direct chat. */
    isDirectAbsent?: string;
  };
  /** How the platform is told the address to which it posts messages for this computer. */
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

/**
 * Fills in all placeholders in one pass, so that a value that looks like a placeholder stays as it is. Does not look
 * into arrays.
 */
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
