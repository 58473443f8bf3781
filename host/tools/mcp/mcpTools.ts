/*
 * Offers the agent one tool for managing MCP servers and forwards each call to the page through
 * the broker. Before a call runs, `reachOf` describes what it would start or change. `execute`
 * then has `requestOf` reduce the model's loose input to a typed request, waits for the page's
 * answer and returns its message as the tool's result.
 */
import { makeRawSchema, number, text, texts } from "../../../runtime/loop/inputSchema.ts";
import type { Reach } from "../../../runtime/loop/Reach.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { asText, ifText } from "../../../shared/looseValues.ts";
import { textRecord } from "../../../shared/mcp.ts";
import type { RuntimeToolRequest } from "../../../shared/runEvents.ts";
import type { BackendToolContext, BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import type { RuntimeToolBroker } from "../bridge/FrontendRequestBroker.ts";

/**
 * Serves both the schema shown to the model and the check in `requestOf`, so a new action is added
 * to both at once.
 */
const ACTIONS = ["list", "add", "remove", "enable", "disable", "test"] as const;
const TRANSPORTS = ["stdio", "http"] as const;

/**
 * The schema requires only the action. That the other actions need a name is stated in its
 * description but not enforced here.
 */
const parameters = makeRawSchema(
  {
    action: { type: "string", enum: ACTIONS, description: "操作类型；安装 MCP 使用 add" },
    name: text("服务器名称，add/remove/enable/disable/test 时必填"),
    transport: {
      type: "string",
      enum: TRANSPORTS,
      description: "传输类型；可省略并根据 command/url 自动判断",
    },
    command: text("stdio 启动命令，例如 npx"),
    args: texts('stdio 命令参数，例如 ["-y", "包名"]'),
    env: { type: "object", additionalProperties: { type: "string" }, description: "stdio 环境变量" },
    url: text("HTTP MCP 地址"),
    headers: { type: "object", additionalProperties: { type: "string" }, description: "HTTP 请求头" },
    timeout: number("工具调用超时毫秒数，可选"),
  },
  ["action"],
);

/** The tool for managing MCP servers. The page stores their list, so the page does what the tool is asked to do. */
export function createMcpTools(
  { request, emit }: BackendToolContext,
  broker: RuntimeToolBroker,
): BackendToolSpec[] {
  return [
    {
      name: "manage_mcp_server",
      description:
        "管理 MCP 服务器。用户要求安装、添加、查看、测试、启用、禁用或移除 MCP 时使用。支持标准 mcpServers JSON 中的 stdio（command/args/env）和 HTTP（url/headers）配置。新增配置会立即保存并尝试连接；本轮新增的 MCP 工具从下一条消息开始可用。",
      parameters,
      isForParentOnly: true,
      reach: reachOf,
      async execute(input, signal) {
        // A refusal by the page comes back as text with a prefix, so the model can read the
        // reason. An unknown action throws before the page is asked.
        const { success, message } = await broker.request(requestOf(input), request, emit, signal);
        return success ? message : `未完成：${message}`;
      },
    },
  ];
}

/**
 * The server's command counts as a command that this call runs: the connection test starts it at once, and each later
 * run does again.
 */
function reachOf({ action, name, command, args }: Record<string, unknown>): Reach {
  // Joined into one command line below: the command "npx" with the arguments "-y" and "my pkg" is
  // reported as `npx -y 'my pkg'`.
  const words = [command, ...(Array.isArray(args) ? args : [])].map(asText);
  // Without a command, as for a server with a URL, nothing is reported as run. Listing and testing
  // change no stored server, so they report nothing as kept.
  return {
    ...(words[0] && { runs: [words.map(quoted).join(" ")] }),
    ...(action !== "list" && action !== "test" && { keeps: `MCP server ${asText(name).trim()}` }),
  };
}

function quoted(word: string): string {
  // Words made only of harmless characters stay as they are. Others, including an empty word, get
  // single quotes, and a quote inside closes and reopens them: `it's` becomes `'it'\''s'`.
  return /^[\w./:=@-]+$/.test(word) ? word : `'${word.replaceAll("'", "'\\''")}'`;
}

function requestOf(input: Record<string, unknown>): RuntimeToolRequest {
  const { transport, args, env, headers, timeout } = input;
  const action = ACTIONS.find((known) => known === input.action);
  if (!action) throw new Error(`不支持的操作 "${asText(input.action)}"`);
  // Only an unknown action is refused. Optional fields of the wrong type are left undefined, and
  // the items of `args` become strings, so 8080 turns into "8080".
  return {
    kind: "mcp_server",
    action,
    name: ifText(input.name),
    transport: TRANSPORTS.find((known) => known === transport),
    command: ifText(input.command),
    args: Array.isArray(args) ? args.map(String) : undefined,
    env: isRecord(env) ? textRecord(env) : undefined,
    url: ifText(input.url),
    headers: isRecord(headers) ? textRecord(headers) : undefined,
    timeout: typeof timeout === "number" ? timeout : undefined,
  };
}
