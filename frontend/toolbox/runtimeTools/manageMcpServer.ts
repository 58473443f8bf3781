import { type McpServerConfig, transportOf } from "../../../shared/mcp.ts";
import type { RuntimeToolRequest, RuntimeToolResult } from "../../../shared/runEvents.ts";
import type { McpServerEntry } from "../mcp/McpServerEntry.ts";
import { useMCPStore } from "../mcp/mcpStore.ts";
import { serversRestored } from "../mcp/mcpSync.ts";

type McpRequest = Extract<RuntimeToolRequest, { kind: "mcp_server" }>;

const SHORTEST_TIMEOUT_MS = 1_000;
const LONGEST_TIMEOUT_MS = 600_000;

/** Both the answers and the error messages are written for the model to read. */
export async function manageMcpServer(request: McpRequest): Promise<RuntimeToolResult> {
  await serversRestored();
  const store = useMCPStore.getState();
  const { action } = request;
  if (action === "list") return list([...store.servers.values()]);
  const name = request.name?.trim();
  if (!name) throw new Error(`${action} 需要服务器名称 name。`);
  if (action === "add") return add(buildMcpConfig(name, request));
  const entry = store.servers.get(name);
  if (!entry) throw new Error(`找不到 MCP 服务器「${name}」。`);
  if (entry.config.internal) throw new Error(`「${name}」是系统 MCP，不能修改。`);
  switch (action) {
    case "remove":
      store.removeServer(name);
      return { success: true, message: `已移除 MCP「${name}」。` };
    case "disable":
      store.disableServer(name);
      return { success: true, message: `已禁用 MCP「${name}」。` };
    case "enable":
      store.enableServer(name);
      return { success: true, message: `已启用 MCP「${name}」，对话内首次使用时自动连接。` };
    case "test": {
      const { success, toolCount, error } = await store.testServer(name);
      if (!success) throw new Error(`MCP「${name}」连接失败：${error || "未知错误"}`);
      store.clearServerError(name);
      return { success, message: `MCP「${name}」连接正常，发现 ${toolCount} 个工具。`, data: { toolCount } };
    }
  }
}

/** Tells the names of variables and headers, but never their values: the model must not see keys. */
function list(entries: McpServerEntry[]): RuntimeToolResult {
  const servers = entries.map(({ config, status, tools }) => ({
    name: config.name,
    transport: transportOf(config),
    enabled: config.enabled !== false,
    status,
    tools: tools.map(({ name }) => name),
    command: config.command,
    args: config.args,
    url: config.url,
    envKeys: Object.keys(config.env ?? {}),
    headerKeys: Object.keys(config.headers ?? {}),
  }));
  const lines = servers.map(
    ({ name, enabled, status }) => `- ${name}：${enabled ? "已启用" : "已禁用"}，${status}`,
  );
  return { success: true, message: lines.join("\n") || "当前没有已安装的 MCP 服务器。", data: { servers } };
}

function add(config: McpServerConfig): RuntimeToolResult {
  const { name } = config;
  const { servers, addServer } = useMCPStore.getState();
  if (servers.get(name)?.config.internal) throw new Error(`「${name}」是系统 MCP，不能覆盖。`);
  addServer(config);
  return {
    success: true,
    message: `已保存并启用 MCP「${name}」。对话内首次使用时会自动连接；可用 test 验证配置。`,
    data: { name, connected: false, toolCount: 0 },
  };
}

function buildMcpConfig(name: string, request: McpRequest): McpServerConfig {
  const transport = transportOf(request);
  const timeout = request.timeout === undefined ? undefined : Math.round(request.timeout);
  if (timeout !== undefined && (timeout < SHORTEST_TIMEOUT_MS || timeout > LONGEST_TIMEOUT_MS)) {
    throw new Error(`timeout 必须在 ${SHORTEST_TIMEOUT_MS} 到 ${LONGEST_TIMEOUT_MS} 毫秒之间。`);
  }
  if (transport === "http") {
    const url = request.url?.trim();
    if (!url) throw new Error("HTTP MCP 缺少 url。");
    if (!["http:", "https:"].includes(new URL(url).protocol))
      throw new Error("MCP URL 仅支持 http 或 https。");
    return { name, transport, url, headers: request.headers, timeout, enabled: true };
  }
  const command = request.command?.trim();
  if (!command) throw new Error("stdio MCP 缺少 command。");
  return { name, transport, command, args: request.args ?? [], env: request.env, timeout, enabled: true };
}
