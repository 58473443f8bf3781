import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { type TestHost, until } from "../../support/TestHost.ts";

/** The main window's browser without Playwright, which gives up a page that has crashed. */
export class DevToolsPort {
  readonly #socket: WebSocket;
  readonly #waiting = new Map<number, (result: unknown) => void>();

  private constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.addEventListener("message", ({ data }) => {
      const { id, result } = JSON.parse(data);
      this.#waiting.get(id)?.(result);
    });
  }

  static async of(host: TestHost): Promise<DevToolsPort> {
    const file = join(host.dataDirectory, "window", "DevToolsActivePort");
    await until(() => existsSync(file) && readFileSync(file, "utf8").includes("\n"));
    const [port, path] = readFileSync(file, "utf8").split("\n");
    const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`);
    await once(socket, "open");
    return new DevToolsPort(socket);
  }

  /** As soon as there is one. */
  async kill(kind: "renderer" | "GPU"): Promise<void> {
    const find = async () => {
      const { processInfo } =
        await this.#send<Protocol.SystemInfo.GetProcessInfoResponse>("SystemInfo.getProcessInfo");
      return processInfo.filter(({ type }) => type === kind);
    };
    let found = await find();
    while (found.length === 0) found = await find();
    for (const { id } of found) process.kill(id, "SIGKILL");
  }

  async commandLine(): Promise<string> {
    return (await this.#send<Protocol.SystemInfo.GetInfoResponse>("SystemInfo.getInfo")).commandLine;
  }

  /** In the page; nothing while that does not answer. */
  async evaluate(expression: string): Promise<unknown> {
    const { targetInfos } = await this.#send<Protocol.Target.GetTargetsResponse>("Target.getTargets");
    const { sessionId } = await this.#send<Protocol.Target.AttachToTargetResponse>("Target.attachToTarget", {
      targetId: targetInfos.find(({ type }) => type === "page")?.targetId,
      flatten: true,
    });
    const asked = this.#send<Protocol.Runtime.EvaluateResponse | undefined>(
      "Runtime.evaluate",
      { expression },
      sessionId,
    );
    const answer = await Promise.race([asked, delay(2000)]);
    await this.#send("Target.detachFromTarget", { sessionId });
    return answer?.result.value;
  }

  close(): void {
    this.#socket.close();
  }

  #send<Result>(method: string, params = {}, sessionId?: string): Promise<Result> {
    const id = this.#waiting.size + 1;
    this.#socket.send(JSON.stringify({ id, method, params, sessionId }));
    return new Promise((resolve) => this.#waiting.set(id, resolve as (result: unknown) => void));
  }
}
