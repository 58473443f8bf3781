import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Message, type MessageBus, sessionBus } from "@jellybrick/dbus-next";
import { lacks } from "./systemPackages.ts";

/** False on machines without D-Bus, and so without anything that a test could play there. */
export const hasDbus = !lacks("dbus-daemon");

/** Everybody may do everything, and nothing of this computer is ever started. */
const configuration = (socket: string) => `<busconfig>
<type>session</type><listen>unix:path=${socket}</listen><auth>EXTERNAL</auth>
<policy context="default"><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy>
</busconfig>`;

/** A call's answer: the D-Bus types of its values, then the values. An error becomes the service's own. */
// biome-ignore lint/suspicious/noExplicitAny: each answer knows the values of its own call
type Answer = (body: any[], path: string) => [signature: string, ...values: unknown[]];

/** A desktop session's bus that holds only what the test plays. */
export class TestBus {
  readonly address: string;
  readonly #daemon: ChildProcess;
  readonly #folder: string;
  readonly #services: MessageBus[] = [];

  private constructor(address: string, daemon: ChildProcess, folder: string) {
    this.address = address;
    this.#daemon = daemon;
    this.#folder = folder;
  }

  static async start(): Promise<TestBus> {
    const folder = mkdtempSync(join(tmpdir(), "tavo-bus-"));
    const file = join(folder, "bus.conf");
    writeFileSync(file, configuration(join(folder, "socket")));
    const daemon = spawn("dbus-daemon", [`--config-file=${file}`, "--nofork", "--print-address"], {
      stdio: ["ignore", "pipe", "ignore"],
    });
    const address = await new Promise<string>((resolve) => {
      daemon.stdout.once("data", (text) => resolve(String(text).trim()));
    });
    return new TestBus(address, daemon, folder);
  }

  /** Answers calls to `name`, found by "Interface.Member" with the interface's last part only. */
  async play(name: string, answers: Record<string, Answer>): Promise<MessageBus> {
    const service = sessionBus({ busAddress: this.address });
    this.#services.push(service);
    service.addMethodHandler((call: Message) => {
      const answer = answers[`${call.interface.split(".").at(-1)}.${call.member}`];
      if (!answer) return false;
      try {
        const [signature, ...values] = answer(call.body, call.path);
        service.send(Message.newMethodReturn(call, signature, values));
      } catch (error) {
        service.send(Message.newError(call, "org.example.Failed", (error as Error).message));
      }
      return true;
    });
    await service.requestName(name);
    return service;
  }

  stop(): void {
    for (const service of this.#services) service.disconnect();
    this.#daemon.kill();
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
