import type { Implementation, Tool } from "@modelcontextprotocol/client";
import { Signal } from "../../../shared/Signal.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import type { McpServerState } from "./adapterEvents.ts";
import type { McpConnection, McpConnectionOptions, McpTarget } from "./McpConnection.ts";
import { McpFailure } from "./McpFailure.ts";

const IDLE_TIMEOUT_MS = 600_000;

/** A minute, because the first start of a server through `npx` downloads it. */
const CONNECT_TIMEOUT_MS = 60_000;

/** Servers that want a sign-in are reached through `mcp-remote`, which is silent until the user has signed in. */
const SIGN_IN_TIMEOUT_MS = 300_000;

/** Finds the program for a command such as "npx". If it is missing, this may ask the user and install it. */
export type FindProgram = (command: string, args: string[]) => Promise<{ command: string; args: string[] }>;

export interface McpPoolOptions extends Omit<McpConnectionOptions, "connectTimeoutMs"> {
  findProgram?: FindProgram;
  connectTimeoutMs?: number;
  idleTimeoutMs?: number;
}

interface PooledServer {
  status: McpServerState["status"];
  /**
   * Set from the first attempt to connect until the connection is given up. All callers that need the server wait for
   * this one promise.
   */
  opening?: Promise<McpConnection> | undefined;
  connection?: McpConnection | undefined;
  users: number;
  idleTimer?: NodeJS.Timeout;
}

/**
 * The MCP connections of the whole process, one for each server definition and folder. A session lives for one turn.
 * Without the pool every turn would start its servers anew, and they would forget what they did in the turn before.
 */
export class McpConnectionPool {
  /** Fires when the state of any server has changed. */
  readonly changed = new Signal();
  readonly #options: McpPoolOptions;
  readonly #servers = new Map<string, PooledServer>();
  /** Includes connections that are still opening or already closing, because quitting has to wait for them, too. */
  readonly #connections = new Set<McpConnection>();
  #isClosed = false;

  constructor(options: McpPoolOptions) {
    this.#options = options;
  }

  stateOf(target: McpTarget): McpServerState {
    const server = this.#servers.get(keyOf(target));
    return { status: server?.status ?? "not-connected", toolCount: server?.connection?.tools.length ?? 0 };
  }

  /** Runs `work` with the connection to a server, and connects first if necessary. */
  async use<Answer>(
    target: McpTarget,
    signal: AbortSignal,
    work: (connection: McpConnection) => Promise<Answer>,
  ): Promise<Answer> {
    const key = keyOf(target);
    const server = this.#servers.get(key) ?? { status: "not-connected", users: 0 };
    this.#servers.set(key, server);
    clearTimeout(server.idleTimer);
    server.users++;
    try {
      return await this.#attempt(server, target, signal, work).catch((error) => {
        // Only "forgotten" is safe to repeat: the server has not run the request. After any other failure it may have
        // done the work, and must not do it twice.
        if (!(error instanceof McpFailure) || error.kind !== "forgotten") throw error;
        return this.#attempt(server, target, signal, work);
      });
    } finally {
      if (--server.users === 0) {
        const limit = this.#options.idleTimeoutMs ?? IDLE_TIMEOUT_MS;
        server.idleTimer = setTimeout(() => this.#retire(key, server), limit).unref();
      }
    }
  }

  /** Lists the tools of a server through a separate connection, which is closed again at once. */
  async probe(target: McpTarget, clientInfo: Implementation): Promise<Tool[]> {
    const connection = await this.#open(target, clientInfo);
    await this.#close(connection);
    return connection.tools;
  }

  /** Resolves when no process of any server is left. */
  async close(): Promise<void> {
    this.#isClosed = true;
    for (const { idleTimer } of this.#servers.values()) clearTimeout(idleTimer);
    this.#servers.clear();
    await Promise.all([...this.#connections].map((connection) => this.#close(connection)));
  }

  async #attempt<Answer>(
    server: PooledServer,
    target: McpTarget,
    signal: AbortSignal,
    work: (connection: McpConnection) => Promise<Answer>,
  ): Promise<Answer> {
    signal.throwIfAborted();
    server.opening ??= this.#connect(server, target);
    // An abort only ends the wait of this caller. Others may be waiting for the same connection.
    const connection = await unlessAborted(signal, server.opening);
    try {
      return await work(connection);
    } catch (error) {
      if (error instanceof McpFailure && error.kind !== "refused" && server.connection === connection) {
        this.#giveUp(server, statusAfter(error));
      }
      throw error;
    }
  }

  async #connect(server: PooledServer, target: McpTarget): Promise<McpConnection> {
    try {
      const connection = await this.#open(target, this.#options.clientInfo);
      connection.lost.on(() => this.#giveUp(server, server.users > 0 ? "failed" : "not-connected"));
      server.connection = connection;
      this.#setStatus(server, "connected");
      return connection;
    } catch (error) {
      this.#giveUp(server, statusAfter(error));
      throw error;
    }
  }

  async #open(target: McpTarget, clientInfo: Implementation): Promise<McpConnection> {
    // Imported only here, because the MCP package takes long to load and most users have no MCP server.
    const { McpConnection } = await import("./McpConnection.ts");
    const located = await this.#locate(target);
    if (this.#isClosed) throw new McpFailure("failed", "The program is quitting");
    const { fetch, connectTimeoutMs = waitsForSignIn(target) ? SIGN_IN_TIMEOUT_MS : CONNECT_TIMEOUT_MS } =
      this.#options;
    const connection = new McpConnection(located, { clientInfo, fetch, connectTimeoutMs });
    this.#connections.add(connection);
    try {
      await connection.open();
      return connection;
    } catch (error) {
      await this.#close(connection);
      throw error;
    }
  }

  async #locate(target: McpTarget): Promise<McpTarget> {
    const { definition } = target;
    const { findProgram } = this.#options;
    if (!findProgram || "url" in definition || !definition.command) return target;
    try {
      const program = await findProgram(definition.command, definition.args ?? []);
      return { ...target, definition: { ...definition, ...program } };
    } catch (error) {
      throw new McpFailure("failed", (error as Error).message);
    }
  }

  #retire(key: string, server: PooledServer): void {
    this.#servers.delete(key);
    // The server may still be connecting, for a caller that no longer waits. Then close the connection once it is open.
    server.opening?.then(
      () => this.#giveUp(server, "not-connected"),
      () => {},
    );
    this.changed.emit();
  }

  #giveUp(server: PooledServer, status: McpServerState["status"]): void {
    if (server.connection) void this.#close(server.connection);
    server.connection = undefined;
    server.opening = undefined;
    this.#setStatus(server, status);
  }

  async #close(connection: McpConnection): Promise<void> {
    await connection.close().catch(() => {});
    this.#connections.delete(connection);
  }

  #setStatus(server: PooledServer, status: McpServerState["status"]): void {
    server.status = status;
    this.changed.emit();
  }
}

function waitsForSignIn({ definition }: McpTarget): boolean {
  return "args" in definition && definition.args?.some((each) => /^mcp-remote(@|$)/.test(each)) === true;
}

function keyOf({ definition, cwd }: McpTarget): string {
  return JSON.stringify([definition, cwd]);
}

function statusAfter(error: unknown): McpServerState["status"] {
  return error instanceof McpFailure && error.kind === "needs-auth" ? "needs-auth" : "failed";
}
