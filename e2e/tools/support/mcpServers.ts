import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { createServer, request, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { McpServerConfig } from "../../../shared/mcp.ts";

const witness = ["-r", join(import.meta.dirname, "witness.cjs")];
const everything = fileURLToPath(
  import.meta.resolve("@modelcontextprotocol/server-everything/dist/index.js"),
);
const filesystem = fileURLToPath(
  import.meta.resolve("@modelcontextprotocol/server-filesystem/dist/index.js"),
);
const faulty = fileURLToPath(import.meta.resolve("./faultyServer.ts"));

function nodeServer(name: string, args: string[], env?: Record<string, string>) {
  return { name, command: process.execPath, args: [...witness, ...args], env } satisfies McpServerConfig;
}

/** The protocol's reference server. With `PID_FILE` among its variables it notes there each of its starts. */
export const everythingServer = (name: string, env?: Record<string, string>) =>
  nodeServer(name, [everything, "stdio"], env);

export const filesystemServer = (name: string, folder: string) => nodeServer(name, [filesystem, folder]);

export const faultyServer = (fault: string, env?: Record<string, string>) =>
  nodeServer(fault, [faulty, fault], env);

/** As `npx` would start it, and deaf to the end of its input. */
export function behindLauncher({ name, command, args, env }: ReturnType<typeof nodeServer>): McpServerConfig {
  const launch = ["-c", '"$@"; true', "launcher", command, ...args];
  return { name, command: "sh", args: launch, env: { ...env, STUBBORN: "1" } };
}

export function startedProcesses(pidFile: string): number[] {
  return existsSync(pidFile) ? readFileSync(pidFile, "utf8").trim().split("\n").map(Number) : [];
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    // In a container nobody may collect an orphan that has ended.
    return process.platform !== "linux" || !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, "utf8"));
  } catch {
    return false;
  }
}

/** How the reference server is asked to speak, its path then, and what it says when it is ready. */
const HTTP_WAYS = {
  streamableHttp: { path: "/mcp", ready: "listening" },
  sse: { path: "/sse", ready: "running" },
};

/** The reference server over HTTP, behind a gate that asks for a token and keeps its address through restarts. */
export class HttpMcpServer {
  static readonly headers = { Authorization: "Bearer erp-token-8841" };
  /** Requests that the server has begun to answer, and not finished. */
  runningCalls = 0;
  /** Requests that it has taken. The older kind answers them elsewhere, and later. */
  takenCalls = 0;
  readonly #gate: Server;
  readonly #way: keyof typeof HTTP_WAYS;
  #server: { process: ChildProcess; socket: string } | undefined;

  private constructor(gate: Server, way: keyof typeof HTTP_WAYS) {
    this.#gate = gate;
    this.#way = way;
    gate.on("request", (incoming, response) => {
      const { method, url: path, headers } = incoming;
      if (headers.authorization !== HttpMcpServer.headers.Authorization) {
        response.writeHead(401).end(`Unknown token ${headers.authorization}`);
        return;
      }
      const socketPath = this.#server?.socket;
      const passed = request({ socketPath, method, path, headers, agent: false }, (answer) => {
        response.writeHead(answer.statusCode ?? 502, answer.headers).flushHeaders();
        if (method === "POST") {
          this.takenCalls++;
          this.runningCalls++;
          response.once("close", () => this.runningCalls--);
        }
        answer.on("error", () => response.destroy()).pipe(response);
      });
      incoming.pipe(passed.on("error", () => response.destroy()));
    });
  }

  static async start(folder: string, way: keyof typeof HTTP_WAYS = "streamableHttp"): Promise<HttpMcpServer> {
    const gate = createServer().listen(0, "127.0.0.1");
    await once(gate, "listening");
    const server = new HttpMcpServer(gate, way);
    await server.restart(folder);
    return server;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#gate.address() as AddressInfo).port}${HTTP_WAYS[this.#way].path}`;
  }

  /** `folder` takes the socket that it listens on: a free port might be taken before it gets there. */
  async restart(folder: string): Promise<void> {
    await this.crash();
    const socket = join(folder, `mcp-${Date.now()}.sock`);
    const child = spawn(process.execPath, [everything, this.#way], {
      env: { PORT: socket },
      stdio: ["ignore", "ignore", "pipe"],
    });
    this.#server = { process: child, socket };
    await new Promise<void>((resolve, reject) => {
      child.stderr.on("data", (text) => String(text).includes(HTTP_WAYS[this.#way].ready) && resolve());
      child.once("exit", () => reject(new Error("The reference server did not start")));
    });
  }

  async crash(): Promise<void> {
    const child = this.#server?.process;
    if (child?.kill("SIGKILL")) await once(child, "exit");
  }

  async stop(): Promise<void> {
    await this.crash();
    this.#gate.close().closeAllConnections();
  }
}
