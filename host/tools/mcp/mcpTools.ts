import { lenient, makeSchema, number, text, texts, type ValueOf } from "../../../runtime/loop/inputSchema.ts";
import type { Reach } from "../../../runtime/loop/Reach.ts";
import { readCommand } from "../../../shared/mcp.ts";
import {
  type BackendToolContext,
  type BackendToolSpec,
  defineBackendTool,
} from "../../agent/tools/BackendToolSpec.ts";
import type { RuntimeToolBroker } from "../bridge/FrontendRequestBroker.ts";

const textRecord = (description: string) =>
  ({
    type: "object",
    additionalProperties: lenient({ type: "string" }, { asWritten: true }),
    description,
  }) as const;

const schema = makeSchema(
  {
    action: {
      type: "string",
      enum: ["list", "add", "remove", "enable", "disable", "test"],
      description: "操作类型；安装 MCP 使用 add",
    },
    name: text("服务器名称，add/remove/enable/disable/test 时必填"),
    transport: lenient(
      {
        type: "string",
        enum: ["stdio", "http"],
        description: "传输类型；可省略并根据 command/url 自动判断",
      },
      { also: ["type"], read: (written) => (/http|sse/i.test(String(written)) ? "http" : written) },
    ),
    command: text("stdio 启动命令，例如 npx"),
    args: lenient(texts('stdio 命令参数，例如 ["-y", "包名"]'), {
      read: (written) => (typeof written === "string" ? written.trim().split(/\s+/) : written),
    }),
    env: textRecord("stdio 环境变量"),
    cwd: text("stdio 工作目录"),
    url: text("HTTP MCP 地址"),
    headers: textRecord("HTTP 请求头"),
    timeout: number("调用超时毫秒数"),
  },
  ["action"],
);

// Before anybody judges it.
const parameters = lenient(schema, {
  read: (written) => {
    const { command, args, ...others } = written as Record<string, unknown>;
    const isPlain = typeof command === "string" && (args === undefined || Array.isArray(args));
    return isPlain ? { ...others, ...readCommand(command, args) } : written;
  },
});

/** The servers are kept in the page, and so the page does the work. */
export function createMcpTools(
  { request, emit }: BackendToolContext,
  broker: RuntimeToolBroker,
): BackendToolSpec[] {
  return [
    defineBackendTool({
      name: "manage_mcp_server",
      description:
        "管理 MCP 服务器。用户要求安装、添加、查看、测试、启用、禁用或移除 MCP 时使用。支持标准 mcpServers JSON 中的 stdio（command/args/env）和 HTTP（url/headers）配置。新增配置会立即保存并尝试连接；本轮新增的 MCP 工具从下一条消息开始可用。",
      parameters,
      isForParentOnly: true,
      reach: reachOf,
      async execute(input, signal) {
        const { success, message } = await broker.request(
          { kind: "mcp_server", ...input },
          request,
          emit,
          signal,
        );
        return success ? message : `未完成：${message}`;
      },
    }),
  ];
}

/** A server is a program that the test starts at once, and each later run again. */
function reachOf({ action, name = "", command, args = [], url }: ValueOf<typeof parameters>): Reach {
  const runs = command ? [[command, ...args].map(quoted).join(" ")] : [];
  const isChange = action !== "list" && action !== "test";
  if (!isChange) return { runs };
  return { keeps: true, runs, teaches: { kind: "server", text: runs[0] ?? url ?? name } };
}

function quoted(word: string): string {
  return /^[\w./:=@-]+$/.test(word) ? word : `'${word.replaceAll("'", "'\\''")}'`;
}
