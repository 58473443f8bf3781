import { existsSync } from "node:fs";
import { join } from "node:path";
import { log } from "../log.ts";
import type { MailServiceContext, RunningMail } from "./createMailService.ts";
import type { MailService } from "./MailService.ts";

/** Holds the one mail service and its inbox monitor. They are loaded at the start only if the user has a mailbox. */
export class MailRuntime {
  readonly #context: MailServiceContext;
  readonly #accountFile: string;
  #isInitialized = false;
  #running: Promise<RunningMail> | undefined;

  constructor(context: MailServiceContext) {
    this.#context = context;
    this.#accountFile = join(context.dataDirectory, "mail-accounts.json");
  }

  initialize(): void {
    this.#isInitialized = true;
  }

  watchInboxes(): void {
    if (existsSync(this.#accountFile)) this.get().catch((error) => log("mail", "Failed to start:", error));
  }

  async get(): Promise<MailService> {
    if (!this.#isInitialized) throw new Error("邮箱服务尚未初始化");
    this.#running ??= this.#start();
    return (await this.#running).service;
  }

  async stop(): Promise<void> {
    this.#isInitialized = false;
    const running = await this.#running?.catch(() => undefined);
    this.#running = undefined;
    running?.monitor.stop();
    running?.service.close();
  }

  async #start(): Promise<RunningMail> {
    const { createMailService } = await import("./createMailService.ts");
    const running = createMailService(this.#context, this.#accountFile);
    running.monitor.start();
    running.service.sender.finishSentCopies();
    return running;
  }
}
