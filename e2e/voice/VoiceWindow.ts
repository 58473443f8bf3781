import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { invokeCommand } from "../../shared/api/commands.ts";
import { TestSpeech } from "../support/cloud/TestSpeech.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { holdTimers } from "../support/holdTimers.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost } from "../support/TestHost.ts";
import { silence, TestMicrophone } from "../support/TestMicrophone.ts";
import { openMicrophones, watchMicrophones } from "./openMicrophones.ts";

/** The program's own, for all that comes before it listens. A busy machine may need longer to read its model. */
export const LISTENING_LIMIT_MS = 20_000;

/** A window with a microphone, a speech gateway and a model, and what a user does with the voice panel. */
export class VoiceWindow {
  readonly microphone: TestMicrophone;
  readonly speech: TestSpeech;
  readonly model: ModelServer;
  readonly host: TestHost;
  readonly page: Page;
  /** Its own copy, so that a test can take a file away. */
  readonly pages: string;

  private constructor(
    parts: Pick<VoiceWindow, "microphone" | "speech" | "model" | "host" | "page" | "pages">,
  ) {
    this.microphone = parts.microphone;
    this.speech = parts.speech;
    this.model = parts.model;
    this.host = parts.host;
    this.page = parts.page;
    this.pages = parts.pages;
  }

  /** `env` names further services. */
  static async open(env: Record<string, string> = {}): Promise<VoiceWindow> {
    const pages = mkdtempSync(join(tmpdir(), "tavo-voice-pages-"));
    cpSync(process.env.TAVO_TEST_PAGES as string, pages, { recursive: true });
    const [microphone, speech, model] = await Promise.all([
      TestMicrophone.create(),
      TestSpeech.start(),
      ModelServer.start(),
    ]);
    const host = await TestHost.start({
      window: "headless",
      env: { ...answeredBy(model), ...speech.env, ...microphone.env, ...env },
      args: [`--pages=${pages}`],
    });
    const page = await host.page();
    // A browser without a graphics card has little time left for the sound when much moves.
    await page.emulateMedia({ reducedMotion: "reduce" });
    await watchMicrophones(page);
    await connectModel(page);
    return new VoiceWindow({ microphone, speech, model, host, page, pages });
  }

  async close(): Promise<void> {
    await this.host.dispose();
    await Promise.all([this.speech.stop(), this.model.stop()]);
    this.microphone.dispose();
    rmSync(this.pages, { recursive: true, force: true, maxRetries: 5 });
  }

  /** For a test that is not about the question for it. */
  async storeSpeechKey(): Promise<void> {
    const args = { key: "speech:gateway-key", value: this.speech.key };
    await this.host.call(invokeCommand, { cmd: "secret_set", args });
  }

  get panel(): Locator {
    return this.page.getByRole("dialog", { name: "TAVO digital human" });
  }

  get confirmBar(): Locator {
    return this.page.getByRole("region", { name: "I heard you say" });
  }

  press(name: string): Promise<void> {
    return this.page.getByRole("button", { name, exact: true }).last().click();
  }

  sees(text: string | RegExp): Promise<void> {
    return this.panel.getByText(text).first().waitFor();
  }

  listens(): Promise<void> {
    return this.sees("Listening — I will transcribe once you pause");
  }

  async openPanel(): Promise<void> {
    await holdTimers(this.page, LISTENING_LIMIT_MS);
    const brand = this.page.getByRole("button", { name: /^TavoAgent/ });
    await brand.click({ clickCount: 5 });
    await this.panel.waitFor();
  }

  async closePanel(): Promise<void> {
    await this.press("Exit compact panel");
    await this.panel.waitFor({ state: "detached" });
  }

  async reconnect(): Promise<void> {
    await this.press("Microphone settings");
    await this.press("Reconnect microphone");
    await this.press("Microphone settings");
  }

  /** Speaks into the microphone, and again for a panel that was not ready, until the text waits to be sent. */
  async say(text: string): Promise<void> {
    const attempt = [silence(3), this.speech.teach(text), silence(2)];
    await this.microphone.hear(...attempt, ...attempt, ...attempt);
    await this.reconnect();
    await this.confirmBar.getByText(text).waitFor();
  }

  /** From now on whatever the page waits for with a limit is given up only when the returned function is called. */
  async holdLimits(): Promise<() => Promise<void>> {
    const held = await this.page.evaluateHandle(() => {
      const limits: AbortController[] = [];
      AbortSignal.timeout = () => {
        const limit = new AbortController();
        limits.push(limit);
        return limit.signal;
      };
      return limits;
    });
    return () =>
      held.evaluate((limits) => {
        for (const limit of limits.splice(0)) limit.abort(new DOMException("Too late", "TimeoutError"));
      });
  }

  openMicrophones(): Promise<number> {
    return openMicrophones(this.page);
  }
}
