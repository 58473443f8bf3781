import type { McpServerConfig, McpToolSummary } from "../../../shared/mcp.ts";

export interface McpServerEntry {
  config: McpServerConfig;
  autoConnect: boolean;
  status: "connected" | "disconnected" | "error";
  /** The tools that the last successful test has found. */
  tools: McpToolSummary[];
  error?: string;
  /** The template that it was installed from, until somebody edits it. */
  templateId?: string;
  /**
   * Where the values of its variables and headers are, when the secret store does not simply have them. "unread":
   * they are blank here, and may be there. "plain": an older version has left them in the page's storage.
   */
  secrets?: "unread" | "plain";
}

/** By name, in the order of their adding. A map: a server may be called "constructor". */
export type McpServers = ReadonlyMap<string, McpServerEntry>;

export type SecretValues = Pick<McpServerConfig, "env" | "headers">;

/** Its variables and headers, each with another value; only those of the two that it has. */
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
