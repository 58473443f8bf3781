import { createHash } from "node:crypto";
import { homedir } from "node:os";
import { join } from "node:path";
import type { McpServerDefinition } from "../../../runtime/extensions/mcp/adapterEvents.ts";
import { type McpServerConfig, transportOf } from "../../../shared/mcp.ts";

export interface McpRuntimeDefinition {
  configName: string;
  runtimeName: string;
  server: McpServerDefinition;
}

const LONGEST_SLUG = 40;

const englishOrder = new Intl.Collator("en");

/** The MCP servers of one run. They are sorted, so that the system prompt is the same in each run. */
export class McpRuntimeCatalog {
  readonly #entries: { config: McpServerConfig; name: string }[];

  constructor(configs: readonly McpServerConfig[] = []) {
    // The list of servers chosen for a conversation may contain one twice. The adapter would refuse the second one.
    const byName = new Map(configs.map((config) => [runtimeName(config), config]));
    this.#entries = [...byName]
      .map(([name, config]) => ({ config, name }))
      .sort((a, b) => englishOrder.compare(a.name, b.name));
  }

  definitions(): McpRuntimeDefinition[] {
    return this.#entries.map(({ config, name }) => toDefinition(config, name));
  }

  promptLines(): string[] {
    return this.#entries.map(({ config, name }) => `- ${name}（${config.name}）`);
  }
}

/**
 * The name under which a server is registered, without special characters. It changes with the server's configuration,
 * but not with the values of its secrets.
 */
export function runtimeName(config: McpServerConfig & { id?: string }): string {
  const { id, url, command, args = [], env = {}, headers = {} } = config;
  const name = config.name.trim();
  const slug = name.replace(/[^\w-]/gu, "_").replace(/^_+|_+$/g, "") || "server";
  const identity = JSON.stringify({
    id: id?.trim() || null,
    name,
    transport: transportOf(config),
    target: url?.trim() || command?.trim() || null,
    args,
    envKeys: Object.keys(env).sort(),
    headerKeys: Object.keys(headers).sort(),
  });
  const fingerprint = createHash("sha256").update(identity).digest("hex").slice(0, 10);
  return `tavo_${slug.slice(0, LONGEST_SLUG)}_${fingerprint}`;
}

export function toDefinition(config: McpServerConfig, runtimeName: string): McpRuntimeDefinition {
  const { name, url, headers, command, args, env, timeout } = config;
  const place = url
    ? { url: expand(url), ...(headers && { headers: expandRecord(headers) }), auth: false as const }
    : {
        ...(command && { command: expand(command) }),
        ...(args && { args: args.map(expand) }),
        ...(env && { env: expandRecord(env) }),
      };
  const hasTimeout = typeof timeout === "number" && timeout > 0;
  return {
    configName: name,
    runtimeName,
    server: {
      lifecycle: "lazy",
      directTools: false,
      ...(hasTimeout && { requestTimeoutMs: timeout }),
      ...place,
    },
  };
}

/**
 * Replaces `${NAME}` by the host's environment variables, and a leading "~" by the home folder. MCP servers are started
 * without a shell that would do this.
 */
function expand(value: string): string {
  // Not always a string: the user may have pasted a configuration with a number in place of a text.
  const filled = String(value).replace(/\$\{(\w+)\}/g, (whole, name: string) =>
    Object.hasOwn(process.env, name) ? String(process.env[name]) : whole,
  );
  return filled.startsWith("~/") ? join(homedir(), filled.slice(2)) : filled;
}

function expandRecord(record: Record<string, string>): Record<string, string> {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, expand(value)]));
}
