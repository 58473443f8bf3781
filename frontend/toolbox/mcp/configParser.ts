import { isRecord } from "../../../shared/isRecord.ts";
import { type McpServerConfig, readCommand, textRecord } from "../../../shared/mcp.ts";
import { formatArgs, parseArgs } from "../../../shared/parseArgs.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { mcpTexts } from "../../shell/i18n/texts/mcp.ts";
import { parseLooseJson } from "./looseJson.ts";
import { holdsMask } from "./SecretMask.ts";

/** The editor's fields. */
export interface McpServerForm {
  name: string;
  transport: "stdio" | "http";
  command: string;
  /** One line. */
  args: string;
  url: string;
  /** These two are JSON objects. */
  headers: string;
  env: string;
  /** What only the JSON shows. */
  others: Pick<McpServerConfig, "cwd" | "timeout">;
}

export type McpServerField = Exclude<keyof McpServerForm, "others">;

/** What is wrong with a field of the form, in the user's words. */
export class FieldError extends Error {
  readonly field: McpServerField;

  constructor(field: McpServerField, message: string) {
    super(message);
    this.field = field;
  }
}

/** Reads what the user has written into the editor. */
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
    const { transport, others } = form;
    const server = { name: required("name", texts.serverNameRequired), transport, enabled: true, ...others };
    if (transport === "http") {
      return [{ ...server, url: required("url", texts.urlRequired), headers: record("headers", "Headers") }];
    }
    const command = required("command", texts.commandRequired);
    const start = readCommand(command, parseArgs(form.args.trim()));
    return [{ ...server, ...start, env: record("env", "Env") }];
  },

  /** Takes the blocks that makers publish for any program. An edit stays one server under its name. */
  fromJson(text: string, editingName?: string): McpServerConfig[] {
    const definitions = Object.entries(definitionsIn(objectIn(parseJson(text.trim() || "{}"), "JSON")));
    const [first] = definitions;
    if (!first) throw new Error(getTexts(mcpTexts).configRequired);
    if (editingName === undefined) return definitions.map(([name, each]) => fromDefinition(name, each));
    const [, definition] = definitions.find(([name]) => name === editingName) ?? first;
    return [fromDefinition(editingName, definition)];
  },
};

/** What programs call the table of servers. Some wrap it twice: `{"mcp": {"servers": {…}}}`. */
const TABLES = ["mcpServers", "servers", "mcp"];

function definitionsIn(block: Record<string, unknown>): Record<string, unknown> {
  if (wayTo(block)) return { "": block };
  const table = TABLES.find((name) => block[name] !== undefined && !wayTo(block[name]));
  return table ? definitionsIn(objectIn(block[table], table)) : block;
}

/** The server's address, or the command that starts it. */
function wayTo(definition: unknown): { url: string } | { command: string } | undefined {
  const { url, serverUrl, httpUrl, baseUrl, command } = Object(definition);
  const isGiven = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
  const address = [url, serverUrl, httpUrl, baseUrl].find(isGiven);
  if (address) return { url: address.trim() };
  return isGiven(command) ? { command: command.trim() } : undefined;
}

function fromDefinition(name: string, definition: unknown): McpServerConfig {
  const texts = getTexts(mcpTexts);
  const { headers, args, env, cwd, timeout, disabled } = objectIn(definition, name);
  const way = wayTo(definition);
  if (!way) throw new Error(format(texts.commandOrUrlRequired, { name }));
  if (!name.trim()) throw new Error(texts.serverNameRequired);
  const [question] = /\$\{input:[^}]*\}/.exec(JSON.stringify(definition)) ?? [];
  if (question) throw new Error(format(texts.valueRequired, { question }));
  const recordIn = (value: unknown) => (isRecord(value) ? textRecord(value) : undefined);
  const server = { name, enabled: disabled !== true, timeout: milliseconds(timeout) };
  if ("url" in way) return { ...server, ...way, transport: "http", headers: recordIn(headers) };
  return {
    ...server,
    ...readCommand(way.command, Array.isArray(args) ? args.map(String) : []),
    transport: "stdio",
    env: recordIn(env),
    cwd: typeof cwd === "string" ? cwd : undefined,
  };
}

/** Some programs count in seconds, and none waits for less than one. */
function milliseconds(timeout: unknown): number | undefined {
  const value = Number(timeout);
  if (!(value > 0)) return undefined;
  return value < 1_000 ? value * 1_000 : value;
}

function parseRecord(text: string, label: string): Record<string, string> {
  return textRecord(objectIn(parseJson(text), label));
}

function parseJson(text: string): unknown {
  if (holdsMask(text)) throw new Error(getTexts(mcpTexts).hiddenValueEdited);
  try {
    return parseLooseJson(text);
  } catch (error) {
    // The parser quotes the text around the fault, which may be a key.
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

/** Empty fields for a new server. */
export function createInitialForm(config: Partial<McpServerConfig> = {}): McpServerForm {
  const { name = "", command = "", args = [], url = "", headers, env, cwd, timeout } = config;
  return {
    name,
    transport: isHttpServer(config) ? "http" : "stdio",
    command,
    args: formatArgs(args),
    url,
    headers: headers ? JSON.stringify(headers) : "",
    env: env ? JSON.stringify(env) : "",
    others: { cwd, timeout },
  };
}

export function serializeConfig(config: McpServerConfig): string {
  const { name, url, headers, command, args, env, cwd, timeout } = config;
  return JSON.stringify(
    { [name]: isHttpServer(config) ? { url, headers, timeout } : { command, args, env, cwd, timeout } },
    null,
    2,
  );
}
