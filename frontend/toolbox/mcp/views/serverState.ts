import type { McpServerEntry } from "../McpServerEntry.ts";

export const MCP_STATE_TONE_CLASS = {
  success: { text: "text-success", dot: "bg-success" },
  danger: { text: "text-danger", dot: "bg-danger" },
  indigo: { text: "text-accent", dot: "bg-accent" },
  muted: { text: "text-muted", dot: "bg-faint" },
};

/** The server's state as a key of `mcpTexts`, and its colour as a key of `MCP_STATE_TONE_CLASS`. */
export function describeServerState({ config, status }: McpServerEntry) {
  if (config.internal) return { label: "builtin", tone: "indigo" } as const;
  if (config.enabled === false) return { label: "disabled", tone: "muted" } as const;
  if (status === "error") return { label: "failed", tone: "danger" } as const;
  if (status === "connected") return { label: "connected", tone: "success" } as const;
  return { label: "enabled", tone: "indigo" } as const;
}
