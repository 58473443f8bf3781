import { setTimeout as delay } from "node:timers/promises";
import { EndedError } from "../../../../desktop/browser/DevToolsConnection.ts";
import type { View } from "../../../../desktop/views/View.ts";
import type { PageAutomation } from "../../../../shared/pageAutomation.ts";
import { messageOf } from "../../../api/ApiFailure.ts";

/** Errors which mean that the page went on to another document while a script was running in it. */
const MOVED_ON =
  /^Runtime\.\w+: (Execution context was destroyed|Inspected target navigated|Promise was collected|Cannot find .*context)/;
const POLL_MS = 100;
const USER_PAUSE_MS = 2000;
const USER_LIMIT_MS = 30_000;
const USER_IS_BUSY = "用户正在这个页面中操作。请稍后再试，或用 tab_new 在新标签中继续。";
const MOST_TRIES = 5;
const HAS_ARRIVED = 'document.readyState !== "loading"';
const ARRIVAL_LIMIT_MS = 15_000;
const NO_ARRIVAL = "等待新页面超时：网站没有响应，标签仍停留在";

type Arguments<Name extends keyof PageAutomation> = Parameters<PageAutomation[Name]>;
type Answer<Name extends keyof PageAutomation> = Awaited<ReturnType<PageAutomation[Name]>>;

/** The page of a tab, as the agent's browser tools use it. */
export class AutomatedPage {
  readonly view: View;
  readonly signal: AbortSignal;
  /**
   * The script `pageAutomation.js`. It is sent whole with each call: if its functions stayed in the page, the page
   * could replace them.
   */
  readonly #script: string;

  constructor(view: View, script: string, signal: AbortSignal) {
    this.view = view;
    this.#script = script;
    this.signal = signal;
  }

  /** If the page is on its way to another document, waits until that has arrived. */
  async arrival(): Promise<void> {
    if (!this.view.isLeaving) return;
    await this.waitUntil(
      () => true,
      ARRIVAL_LIMIT_MS,
      () => `${NO_ARRIVAL} ${this.view.url}`,
    );
  }

  /**
   * Waits until the user has stopped clicking and typing in the page. He and the agent share one keyboard focus, so his
   * next letters would land in the field that the agent fills in.
   */
  userPause(): Promise<void> {
    const hasPaused = () => performance.now() - this.view.lastUse >= USER_PAUSE_MS;
    return this.waitUntil(hasPaused, USER_LIMIT_MS, () => USER_IS_BUSY);
  }

  expression<Name extends keyof PageAutomation>(name: Name, ...args: Arguments<Name>): string {
    const given = JSON.stringify(args.map((arg) => arg ?? null));
    return `(() => {${this.#script}\nreturn bridge.automation.${name}(...${given}.map((arg) => arg ?? undefined))})()`;
  }

  /** Reads something from the page. If the page goes on to another document meanwhile, reads it there. */
  async read<Name extends keyof PageAutomation>(name: Name, ...args: Arguments<Name>): Promise<Answer<Name>> {
    for (let tries = 1; ; tries++) {
      try {
        return await this.#inWholeDocument<Answer<Name>>(this.expression(name, ...args));
      } catch (error) {
        if (tries === MOST_TRIES || !MOVED_ON.test(messageOf(error))) throw error;
      }
    }
  }

  /**
   * Runs something that changes the page. If the page leaves for another document meanwhile, as after a click on a
   * link, that counts as success.
   */
  async act<Name extends keyof PageAutomation>(
    name: Name,
    ...args: Arguments<Name>
  ): Promise<Answer<Name> | undefined> {
    return unlessMovedOn(this.#inWholeDocument<Answer<Name>>(this.expression(name, ...args)));
  }

  /** Runs the model's own script. */
  run(script: string): Promise<unknown> {
    return unlessMovedOn(this.evaluate(script));
  }

  /** Runs the expression once the document is complete. One that is still arriving lacks elements. */
  async #inWholeDocument<Value>(expression: string): Promise<Value> {
    const attempt = `(async () => document.readyState === "loading" ? { isEarly: true } : { value: await ${expression} })()`;
    const answer = await this.evaluate<{ isEarly?: true; value: Value }>(attempt);
    if (!answer.isEarly) return answer.value;
    const hasArrived = () => this.evaluate<boolean>(HAS_ARRIVED).catch(() => false);
    await this.waitUntil(hasArrived, ARRIVAL_LIMIT_MS, () => "等待页面加载超时");
    return this.evaluate<Value>(expression);
  }

  async evaluate<Value>(expression: string, limitMs?: number): Promise<Value> {
    try {
      return await this.view.evaluate<Value>(expression, limitMs);
    } catch (error) {
      if (!(error instanceof EndedError)) throw error;
      throw new Error("页面已停止运行，请用 reload 或 open 重新加载", { cause: error });
    }
  }

  /**
   * Checks the condition again and again until it holds. While the page is on its way to another document, the
   * condition is not checked.
   */
  async waitUntil(
    condition: () => Promise<boolean> | boolean,
    timeoutMs: number,
    failure: () => string,
  ): Promise<void> {
    let hasEnded = false;
    const stopWatching = this.view.crashed.on(() => {
      hasEnded = true;
    });
    try {
      for (const deadline = performance.now() + timeoutMs; performance.now() < deadline; ) {
        this.signal.throwIfAborted();
        if (!this.view.isLeaving && (await condition())) return;
        if (hasEnded) throw new Error("等待时页面停止了运行，请用 reload 或 open 重新加载");
        await delay(POLL_MS);
      }
    } finally {
      stopWatching();
    }
    throw new Error(failure());
  }
}

async function unlessMovedOn<Value>(work: Promise<Value>): Promise<Value | undefined> {
  try {
    return await work;
  } catch (error) {
    if (MOVED_ON.test(messageOf(error))) return undefined;
    throw error;
  }
}
