import type { McpServerConfig, McpToolSummary } from "../../../shared/mcp.ts";

export interface McpServerEntry {
  config: McpServerConfig;
  autoConnect: boolean;
  status: "connected" | "disconnected" | "error";
  /** The tools that the last successful test has found. */
  tools: McpToolSummary[];
  error?: string;
  /** The template from which the server was installed. Removed once somebody edits the server. */
  templateId?: string;
  /**
   * Missing if the values of variables and headers are known and in the secret store. "unread": they are blank here,
   * because the secret store was not read yet or could not be. "plain": an older version has left them unencrypted in
   * the page's storage.
   */
  secrets?: "unread" | "plain";
}

/**
 * The servers by name, in the order in which they were added. It is a `Map` because a server may be called
 * "constructor", which every plain object has already.
 */
export type McpServers = ReadonlyMap<string, McpServerEntry>;

export type SecretValues = Pick<McpServerConfig, "env" | "headers">;

/** Replaces each value of the server's variables and headers with what `change` returns. */
export function mapSecrets(
  config: SecretValues,
  change: (value: string, name: string, kind: keyof SecretValues) => string,
): SecretValues {
  const kinds = (["env", "headers"] as const).flatMap((kind) => {
    const values = Object.entries(config[kind] ?? {}).map(([name, value]) => [
      name,
      change(value, name, kind),
    ]);
    return values.length > 0 ? [[kind, Object.fromEntries(values)]] : [];
  });
  return Object.fromEntries(kinds);
}

export function secretValuesOf({ env, headers }: SecretValues): string[] {
  return [...Object.values(env ?? {}), ...Object.values(headers ?? {})];
}
