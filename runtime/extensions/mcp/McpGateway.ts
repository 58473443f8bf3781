import { fileURLToPath } from "node:url";
import type { Tool as McpTool } from "@modelcontextprotocol/client";
import { lenient, makeSchema, text, type ValueOf } from "../../loop/inputSchema.ts";
import type { Reach } from "../../loop/Reach.ts";
import type { Tool, ToolResult } from "../../loop/Tool.ts";
import type { ToolOutput } from "../../tools/toolOutput.ts";
import type { McpConnection, McpTarget } from "./McpConnection.ts";
import type { McpConnectionPool } from "./McpConnectionPool.ts";
import { McpFailure } from "./McpFailure.ts";
import { mcpResultContent } from "./mcpResultContent.ts";

const LONGEST_SUMMARY = 160;

const parameters = makeSchema({
  connect: text("A server to connect. Answers its tools"),
  search: lenient(text("Words to look for among the tools of `server`, or of all connected servers"), {
    asWritten: true,
  }),
  server: text("The server that `search`, `describe` or `tool` is about"),
  describe: text("A tool whose description and input schema to show"),
  tool: text("A tool to call"),
  arguments: { type: "object", description: "The input of `tool`", additionalProperties: true },
});

type GatewayInput = ValueOf<typeof parameters>;

export interface McpGatewayOptions {
  pool: McpConnectionPool;
  /** The keys are the names of the servers. */
  servers: ReadonlyMap<string, McpTarget>;
  output: ToolOutput;
}

/**
 * A single tool that calls the tools of all MCP servers. If each of those were a tool of its own, their schemas would
 * fill the model's context.
 */
export class McpGateway implements Tool {
  readonly name = "mcp";
  readonly label = "mcp";
  readonly description =
    "Work with the tools of outside MCP servers. Give one of: `connect`; `search`; `server` with `describe`; `server` with `tool` and `arguments`. Describe a tool before you first call it.";
  readonly parameters = parameters;
  readonly #options: McpGatewayOptions;

  constructor(options: McpGatewayOptions) {
    this.#options = options;
  }

  /**
   * Every text in the input counts as a path that is read: nobody knows what the server does with it, and it may open a
   * file of that name.
   */
  reach({ tool, arguments: input }: GatewayInput): Reach {
    return tool ? { reads: textsIn(input) } : {};
  }

  async execute(callId: string, input: GatewayInput, signal: AbortSignal): Promise<ToolResult> {
    const { output } = this.#options;
    const { server, tool } = input;
    if (!tool) return output.result(callId, await this.#inform(input, signal));
    const result = await this.#use(server || input.connect, signal, (connection) =>
      connection.callTool(tool, input.arguments ?? {}, signal),
    );
    const { text, images } = mcpResultContent(result);
    const filler = images.length > 0 ? "[A picture]" : "[No output]";
    const { content } = await output.result(callId, text || filler);
    return { content: [...content, ...images], isError: result.isError === true };
  }

  async #inform({ connect, search, server, describe }: GatewayInput, signal: AbortSignal): Promise<string> {
    const name = server || connect;
    if (describe) return describeTool(await this.#toolsOf(name, signal), describe);
    if (search !== undefined && !connect) return this.#search(search, name, signal);
    if (!name) throw new Error(`Give connect, search, describe or tool. ${this.#knownServers()}`);
    const tools = await this.#toolsOf(name, signal);
    return [`${name} is connected and has ${tools.length} tools:`, ...tools.map(summaryOf)].join("\n");
  }

  /** Starts a server only if `only` names it. Otherwise it searches just those that are connected. */
  async #search(query: string, only: string | undefined, signal: AbortSignal): Promise<string> {
    const { pool, servers } = this.#options;
    const lines: string[] = [];
    for (const target of only ? [this.#target(only)] : servers.values()) {
      if (!only && pool.stateOf(target).status !== "connected") {
        lines.push(`${target.name} is not connected, and was not searched`);
        continue;
      }
      const found = matchingTools(await this.#toolsOf(target.name, signal), query);
      lines.push(`${target.name}: ${found.length} tools found`, ...found.map(summaryOf));
    }
    return lines.join("\n");
  }

  #toolsOf(name: string | undefined, signal: AbortSignal): Promise<McpTool[]> {
    return this.#use(name, signal, (connection) => connection.listTools(signal));
  }

  async #use<Answer>(
    name: string | undefined,
    signal: AbortSignal,
    work: (connection: McpConnection) => Promise<Answer>,
  ): Promise<Answer> {
    try {
      return await this.#options.pool.use(this.#target(name), signal, work);
    } catch (error) {
      if (!(error instanceof McpFailure)) throw error;
      const what = error.kind === "needs-auth" ? "needs valid credentials" : "failed";
      throw new Error(`MCP server ${name} ${what}: ${error.message}`, { cause: error });
    }
  }

  #target(name: string | undefined): McpTarget {
    const target = this.#options.servers.get(name ?? "");
    if (target) return target;
    throw new Error(`${name ? `There is no server "${name}"` : "Give the server"}. ${this.#knownServers()}`);
  }

  #knownServers(): string {
    return `The servers are: ${[...this.#options.servers.keys()].join(", ")}`;
  }
}

const LONGEST_PATH = 4_096;

function textsIn(value: unknown): string[] {
  if (typeof value === "string") {
    return value.length > LONGEST_PATH || isOnlyLikeNetworkPath(value) ? [] : [pathOfFileUrl(value.trim())];
  }
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}

/**
 * Whether a text only looks like a network path, such as "//div/a", a code comment or a web address without its scheme.
 * Windows would search the network for a computer of that name, which takes longer than the permission check waits.
 */
function isOnlyLikeNetworkPath(text: string): boolean {
  return process.platform === "win32" && /^\s*\/\/[^?.]/.test(text);
}

function pathOfFileUrl(text: string): string {
  const url = /^file:/i.test(text) ? URL.parse(text) : null;
  try {
    return url ? fileURLToPath(url) : text;
  } catch {
    return text;
  }
}

/** The tools that have some of the words, best matches first. Without words, all tools. */
function matchingTools(tools: readonly McpTool[], query: string): McpTool[] {
  const words = query.trim().toLowerCase().split(/\s+/);
  return tools
    .map((tool) => {
      const text = `${tool.name} ${tool.title ?? ""} ${tool.description ?? ""}`.toLowerCase();
      return { tool, hits: words.filter((word) => text.includes(word)).length };
    })
    .filter(({ hits }) => hits > 0)
    .sort((a, b) => b.hits - a.hits)
    .map(({ tool }) => tool);
}

function summaryOf({ name, description = "" }: McpTool): string {
  const [firstLine = ""] = description.trim().split(/\r?\n/);
  return firstLine ? `- ${name}: ${firstLine.slice(0, LONGEST_SUMMARY).toWellFormed()}` : `- ${name}`;
}

function describeTool(tools: readonly McpTool[], name: string): string {
  const tool = tools.find((each) => each.name === name);
  if (!tool)
    throw new Error(
      `There is no tool "${name}". The tools are: ${tools.map((each) => each.name).join(", ")}`,
    );
  return `${name}: ${tool.description ?? ""}\n\nInput schema: ${JSON.stringify(tool.inputSchema)}`;
}
