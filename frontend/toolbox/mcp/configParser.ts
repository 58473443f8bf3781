import { isRecord } from "../../../shared/isRecord.ts";
import { type McpServerConfig, textRecord } from "../../../shared/mcp.ts";
import { formatArgs, parseArgs } from "../../../shared/parseArgs.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { mcpTexts } from "../../shell/i18n/texts/mcp.ts";
import { holdsMask } from "./SecretMask.ts";

export interface McpServerForm {
  name: string;
  transport: "stdio" | "http";
  command: string;
  /** All arguments in one line, as in a terminal. */
  args: string;
  url: string;
  /** `headers` and `env` are JSON objects. */
  headers: string;
  env: string;
}

/** Says what is wrong with a field of the form, in the user's language. */
export class FieldError extends Error {
  readonly field: keyof McpServerForm;

  constructor(field: keyof McpServerForm, message: string) {
    super(message);
    this.field = field;
  }
}

/** Turns what the user has written into the editor into configurations of MCP servers. */
export const configParser = {
  fromForm(form: McpServerForm): McpServerConfig[] {
    const texts = getTexts(mcpTexts);
    const required = (field: "name" | "command" | "url", refusal: string) => {
      if (!form[field].trim()) throw new FieldError(field, refusal);
      return form[field].trim();
    };
    const record = (field: "env" | "headers", label: string) => {
      try {
        return form[field].trim() ? parseRecord(form[field], label) : undefined;
      } catch (error) {
        throw new FieldError(field, (error as Error).message);
      }
    };
    const { transport } = form;
    const server = { name: required("name", texts.serverNameRequired), transport, enabled: true };
    if (transport === "http") {
      return [{ ...server, url: required("url", texts.urlRequired), headers: record("headers", "Headers") }];
    }
    const command = required("command", texts.commandRequired);
    return [{ ...server, command, args: parseArgs(form.args.trim()), env: record("env", "Env") }];
  },

  /**
   * Accepts JSON with or without the outer `mcpServers`. When a server is being edited, the result is that one server,
   * under its old name.
   */
  fromJson(text: string, editingName?: string): McpServerConfig[] {
    const whole = objectIn(parseJson(text.trim() || "{}"), "JSON");
    const definitions = Object.entries(objectIn(whole.mcpServers ?? whole, "mcpServers"));
    const [first] = definitions;
    if (!first) throw new Error(getTexts(mcpTexts).configRequired);
    if (editingName === undefined) return definitions.map(([name, each]) => fromDefinition(name, each));
    const [, definition] = definitions.find(([name]) => name === editingName) ?? first;
    return [fromDefinition(editingName, definition)];
  },
};

function fromDefinition(name: string, definition: unknown): McpServerConfig {
  if (!name.trim()) throw new Error(getTexts(mcpTexts).serverNameRequired);
  const { url, headers, command, args, env, disabled } = objectIn(definition, name);
  const enabled = disabled !== true;
  const recordIn = (value: unknown) => (isRecord(value) ? textRecord(value) : undefined);
  if (typeof url === "string" && url.trim()) {
    return { name, enabled, transport: "http", url: url.trim(), headers: recordIn(headers) };
  }
  return {
    name,
    enabled,
    transport: "stdio",
    command: typeof command === "string" ? command : "npx",
    args: Array.isArray(args) ? args.map(String) : [],
    env: recordIn(env),
  };
}

function parseRecord(text: string, label: string): Record<string, string> {
  return textRecord(objectIn(parseJson(text), label));
}

function parseJson(text: string): unknown {
  if (holdsMask(text)) throw new Error(getTexts(mcpTexts).hiddenValueEdited);
  try {
    return JSON.parse(text);
  } catch (error) {
    // The parser's message quotes the text around the error. That may contain a key, so it is cut off.
    throw new Error((error as Error).message.replace(/, (\.\.\.)?".* is not valid JSON$/s, ""));
  }
}

function objectIn(value: unknown, label: string): Record<string, unknown> {
  if (!isRecord(value)) throw new Error(format(getTexts(mcpTexts).mustBeJsonObject, { label }));
  return value;
}

export function isHttpServer({ url, transport }: Partial<McpServerConfig>): boolean {
  return Boolean(url) || transport === "http";
}

/** The form's values for a server; empty for a new one. */
export function createInitialForm(config: Partial<McpServerConfig> = {}): McpServerForm {
  const { name = "", command = "", args = [], url = "", headers, env } = config;
  return {
    name,
    transport: isHttpServer(config) ? "http" : "stdio",
    command,
    args: formatArgs(args),
    url,
    headers: headers ? JSON.stringify(headers) : "",
    env: env ? JSON.stringify(env) : "",
  };
}

export function serializeConfig(config: McpServerConfig): string {
  const { name, url, headers, command, args, env } = config;
  return JSON.stringify(
    { [name]: isHttpServer(config) ? { url, headers } : { command, args, env } },
    null,
    2,
  );
}
