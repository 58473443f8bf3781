import type { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { access } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import {
  type JSONRPCMessage,
  ReadBuffer,
  serializeMessage,
  type Transport,
} from "@modelcontextprotocol/client";
import { getDefaultEnvironment } from "@modelcontextprotocol/client/stdio";
import spawn from "cross-spawn";
import { endProcessTree } from "../../tools/processTree.ts";
import { programsOnPath } from "../../tools/programsOnPath.ts";
import { shownOutput } from "../../tools/shownOutput.ts";
import type { McpProcessServer } from "./adapterEvents.ts";

const LARGEST_MESSAGE = 64 * 2 ** 20;
const KEPT_ERROR_BYTES = 16_000;

/** When a server has ended, its last output may still be in the pipe. The transport waits this long for it. */
const DRAIN_MS = 200;

/**
 * Talks to an MCP server over its standard input and output. The MCP package has such a transport, too, but that one
 * ends only the process that it has started. Most servers run behind a launcher such as `npx`, and would live on.
 */
export class ProcessTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  /** Why the server's process has ended, if it was not `close` that ended it. */
  endedBecause: string | undefined;
  readonly #server: McpProcessServer;
  readonly #cwd: string;
  readonly #messages = new ReadBuffer({ maxBufferSize: LARGEST_MESSAGE });
  #errorOutput = Buffer.alloc(0);
  #child: ChildProcess | undefined;
  #closed: Promise<void> | undefined;

  constructor(server: McpProcessServer, cwd: string) {
    this.#server = server;
    this.#cwd = cwd;
  }

  /** The last part of what the server has written to its standard error. */
  get errorOutput(): string {
    return shownOutput(this.#errorOutput);
  }

  async start(): Promise<void> {
    const { command = "", args = [], env } = this.#server;
    // Fails if the folder is missing. Otherwise `spawn` would claim that the program was not found.
    await access(this.#cwd);
    const environment = { ...getDefaultEnvironment(), ...passedVariables(), ...env };
    const isWindows = process.platform === "win32";
    if (isWindows) environment.NoDefaultCurrentDirectoryInExePath = "1";
    const program = isWindows ? await windowsPathOf(command, environment) : command;
    // If `close` was called in the meantime, nobody would end a server that is started now.
    if (this.#closed) throw new Error("The connection was closed");
    const child = spawn(program, args, {
      cwd: this.#cwd,
      env: environment,
      // On Linux and macOS this puts the server into a process group of its own, which can be ended as a whole.
      detached: process.platform !== "win32",
      windowsHide: true,
    });
    this.#child = child;
    const drained = new Promise((resolve) => child.once("close", resolve));
    child.stdout?.on("data", (chunk: Buffer) => this.#receive(chunk));
    child.stderr?.on("data", (chunk: Buffer) => {
      this.#errorOutput = Buffer.concat([this.#errorOutput, chunk]).subarray(-KEPT_ERROR_BYTES);
    });
    // Writing to a server that has just ended fails. That needs no report here: the "exit" event follows.
    child.stdin?.on("error", () => {});
    child.on("error", (error: NodeJS.ErrnoException) => {
      this.#lose(error.code === "ENOENT" ? `The command "${command}" was not found` : error.message);
    });
    child.once("exit", async (code, signal) => {
      await Promise.race([drained, wait(DRAIN_MS)]);
      this.#lose(signal ? `The server was ended by ${signal}` : `The server exited with code ${code}`);
    });
    await once(child, "spawn");
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (this.#closed) throw new Error("The connection was closed");
    this.#child?.stdin?.write(serializeMessage(message));
  }

  /** Resolves when no process of the server is left. */
  close(): Promise<void> {
    if (this.#closed) return this.#closed;
    this.#closed = this.#endProcesses();
    this.onclose?.();
    return this.#closed;
  }

  #receive(chunk: Buffer): void {
    try {
      this.#messages.append(chunk);
    } catch {
      this.#lose("The server sent a message that is too large");
    }
    for (;;) {
      try {
        const message = this.#messages.readMessage();
        if (!message) return;
        this.onmessage?.(message);
      } catch (error) {
        // A line that is no message is reported, but does not end the connection: some servers write their log to
        // standard output, too.
        this.onerror?.(error as Error);
      }
    }
  }

  #lose(reason: string): void {
    if (this.#closed) return;
    this.endedBecause = reason;
    void this.close();
  }

  async #endProcesses(): Promise<void> {
    const child = this.#child;
    if (child?.pid === undefined) return;
    // On Windows, an ended process must be left alone: its id may already belong to another program. Elsewhere the id
    // names the process group, in which the server's children may still run.
    if (process.platform !== "win32" || child.exitCode === null) await endProcessTree(child.pid);
    for (const pipe of [child.stdin, child.stdout, child.stderr]) pipe?.destroy();
  }
}

/**
 * The full path of a program on Windows. With only its name, Windows would prefer a program of that name in the working
 * folder. `NoDefaultCurrentDirectoryInExePath` is there for the programs that a server starts in turn.
 */
async function windowsPathOf(command: string, env: NodeJS.ProcessEnv): Promise<string> {
  if (/[\\/]/.test(command)) return command;
  const [program] = await programsOnPath(command, { PATHEXT: process.env.PATHEXT, ...env });
  if (!program) throw new Error(`The command "${command}" was not found`);
  return program;
}

/**
 * A server needs the proxy settings to reach the internet. On Linux it needs the other variables to open the user's
 * browser for a sign-in.
 */
const PASSED_VARIABLES =
  /^((https?|all|no)_proxy|browser|display|wayland_display|xauthority|xdg_(runtime_dir|current_desktop|data_dirs)|dbus_session_bus_address)$/i;

/** The variables of our own environment that a server gets besides the usual few, such as `PATH`. */
function passedVariables(): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => PASSED_VARIABLES.test(name)));
}
