import {
  type CallToolResult,
  Client,
  type Implementation,
  ProtocolError,
  type RequestOptions,
  SdkError,
  SdkErrorCode,
  SdkHttpError,
  SSEClientTransport,
  SseError,
  type Tool,
  UnauthorizedError,
} from "@modelcontextprotocol/client";
import { Signal } from "../../../shared/Signal.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import { withoutSecrets } from "../../../shared/withoutSecrets.ts";
import type { McpServerDefinition } from "./adapterEvents.ts";
import { HttpTransport, hasBrokenOff } from "./HttpTransport.ts";
import { listAllMcpTools } from "./listAllMcpTools.ts";
import { McpFailure, type McpFailureKind } from "./McpFailure.ts";
import { ProcessTransport } from "./ProcessTransport.ts";

const CALL_TIMEOUT_MS = 120_000;

/** For a server that has let a call run out of time to show that it still listens. */
const SIGN_OF_LIFE_MS = 5_000;

const SHOWN_ERROR_LINES = 12;
const LONGEST_REASON = 2_000;

/** One server, for one folder to work in. */
export interface McpTarget {
  name: string;
  definition: McpServerDefinition;
  cwd: string;
}

export interface McpConnectionOptions {
  clientInfo: Implementation;
  fetch: typeof fetch;
  connectTimeoutMs: number;
}

/** Whatever fails here is a `McpFailure`, or the reason of the caller's signal. */
export class McpConnection {
  /** The server has gone by itself. */
  readonly lost = new Signal();
  /** As the server last listed them. */
  tools: Tool[] = [];
  readonly #target: McpTarget;
  readonly #options: McpConnectionOptions;
  #client: Client;
  #transport: ProcessTransport | HttpTransport | SSEClientTransport | undefined;
  #isClosing = false;

  constructor(target: McpTarget, options: McpConnectionOptions) {
    this.#target = target;
    this.#options = options;
    const negotiation = "url" in target.definition && { versionNegotiation: { mode: "auto" as const } };
    this.#client = new Client(options.clientInfo, { ...negotiation });
  }

  async open(): Promise<void> {
    const timeout = this.#options.connectTimeoutMs;
    // One limit for all of its requests together.
    const signal = AbortSignal.timeout(timeout);
    try {
      await this.#connect({ signal, timeout });
      await this.#listTools({ signal, timeout });
    } catch (error) {
      const kind = wantsCredentials(error) ? "needs-auth" : "failed";
      throw this.#failure(kind, signal.aborted || isTimeout(error) ? silenceOf(timeout) : reasonOf(error));
    }
    this.#client.onclose = () => {
      if (!this.#isClosing) this.lost.emit();
    };
    // The package would open a new stream, and go on waiting for answers that belonged to the old one.
    this.#client.onerror = (error) => {
      if (error instanceof SseError) void this.#transport?.close();
    };
  }

  /** Servers add and drop tools while they run. */
  listTools(signal: AbortSignal): Promise<Tool[]> {
    return this.#request(signal, (options) => this.#listTools(options));
  }

  callTool(name: string, input: Record<string, unknown>, signal: AbortSignal): Promise<CallToolResult> {
    return this.#request(signal, (options) => this.#client.callTool({ name, arguments: input }, options));
  }

  /** Also while it is still opening. Resolves when no process of the server is left. */
  async close(): Promise<void> {
    this.#isClosing = true;
    await this.#transport?.close();
  }

  async #connect(options: RequestOptions & { signal: AbortSignal }): Promise<void> {
    const { definition, cwd } = this.#target;
    if (!("url" in definition)) {
      this.#transport = new ProcessTransport(definition, cwd);
      return this.#client.connect(this.#transport, options);
    }
    const url = new URL(definition.url);
    const access = { fetch: this.#options.fetch, requestInit: { headers: definition.headers ?? {} } };
    this.#transport = new HttpTransport(url, access);
    try {
      await this.#client.connect(this.#transport, options);
    } catch (failure) {
      // These statuses come from servers that only know the older protocol, also called "sse".
      if (!(failure instanceof SdkHttpError && [400, 404, 405].includes(failure.status))) throw failure;
      await this.#transport.close();
      this.#client = new Client(this.#options.clientInfo);
      this.#transport = new SSEClientTransport(url, access);
      // The package itself would wait for ever for a server that opens the stream and says nothing.
      const connected = unlessAborted(options.signal, this.#client.connect(this.#transport, options));
      await connected.catch((error) => {
        throw wantsCredentials(error) ? error : failure;
      });
    }
  }

  async #listTools(options: RequestOptions): Promise<Tool[]> {
    if (!this.#client.getServerCapabilities()?.tools) return [];
    this.tools = await listAllMcpTools(this.#target.name, (params) =>
      this.#client.request({ method: "tools/list", params }, options),
    );
    return this.tools;
  }

  async #request<Answer>(
    signal: AbortSignal,
    send: (options: RequestOptions) => Promise<Answer>,
  ): Promise<Answer> {
    const timeout = this.#target.definition.requestTimeoutMs ?? CALL_TIMEOUT_MS;
    try {
      return await send({ signal, timeout });
    } catch (error) {
      // The package reports a stop as a time-out.
      signal.throwIfAborted();
      if (!isTimeout(error)) throw this.#failure(kindOf(error), reasonOf(error));
      throw this.#failure((await this.#stillListens(signal)) ? "refused" : "failed", silenceOf(timeout));
    }
  }

  /** One slow call must not cost a server all that it keeps in memory. */
  async #stillListens(signal: AbortSignal): Promise<boolean> {
    try {
      await this.#client.request({ method: "tools/list", params: {} }, { signal, timeout: SIGN_OF_LIFE_MS });
      return true;
    } catch {
      signal.throwIfAborted();
      return false;
    }
  }

  #failure(kind: McpFailureKind, reason: string): McpFailure {
    const process = this.#transport instanceof ProcessTransport ? this.#transport : undefined;
    // "Connection closed" is all that the package knows of a server that exits for a missing key.
    const complaints = kind === "refused" ? "" : this.#withoutSecrets(process?.errorOutput.trim() ?? "");
    const lastLines = complaints.split(/\r?\n/).slice(-SHOWN_ERROR_LINES).join("\n").slice(-LONGEST_REASON);
    const cause = this.#withoutSecrets(process?.endedBecause ?? reason).slice(0, LONGEST_REASON);
    return new McpFailure(kind, lastLines ? `${cause}\n${lastLines}` : cause);
  }

  #withoutSecrets(text: string): string {
    const { definition } = this.#target;
    const values = Object.values(("url" in definition ? definition.headers : definition.env) ?? {});
    return withoutSecrets(
      text,
      values.flatMap((value) => [String(value), String(value).replace(/^(Bearer|Basic)\s+/i, "")]),
    );
  }
}

function kindOf(error: unknown): McpFailureKind {
  if (error instanceof ProtocolError) return hasBrokenOff(error) ? "failed" : "refused";
  if (wantsCredentials(error)) return "needs-auth";
  // The server has restarted, and no longer knows the session.
  return error instanceof SdkHttpError && [400, 404].includes(error.status) ? "forgotten" : "failed";
}

function wantsCredentials(error: unknown): boolean {
  if (error instanceof SdkHttpError) return error.status === 401;
  return error instanceof UnauthorizedError || (error instanceof SseError && error.code === 401);
}

function isTimeout(error: unknown): boolean {
  return error instanceof SdkError && error.code === SdkErrorCode.RequestTimeout;
}

function silenceOf(timeoutMs: number): string {
  return `The server did not answer within ${timeoutMs / 1_000} s`;
}

/** An HTTP client says only "fetch failed"; its cause tells why. */
function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if (error instanceof SdkHttpError) return `HTTP ${error.status}: ${error.message}`;
  return error.cause instanceof Error ? `${error.message}: ${reasonOf(error.cause)}` : error.message;
}
