import { join } from "node:path";
import type { Page } from "playwright-core";
import { showOpenDialog, showSaveDialog } from "../../../shared/api/dialogs.ts";
import { openChatWindow } from "../../support/chatWindow.ts";
import type { ModelServer } from "../../support/modelServer/ModelServer.ts";
import type { TestHost } from "../../support/TestHost.ts";
import type { ToolCall } from "../../tools/support/toolCalls.ts";

/** The program's window with a scripted model, and what a user of skills does in it. */
export class SkillsWindow {
  readonly host: TestHost;
  readonly model: ModelServer;
  readonly page: Page;
  #turns = 0;

  private constructor(host: TestHost, model: ModelServer, page: Page) {
    this.host = host;
    this.model = model;
    this.page = page;
  }

  static async start(env: Record<string, string> = {}, home?: string): Promise<SkillsWindow> {
    const { host, model, page } = await openChatWindow(env, home);
    return new SkillsWindow(host, model, page);
  }

  async stop(): Promise<void> {
    await Promise.all([this.host.dispose(), this.model.stop()]);
  }

  inHome(...parts: string[]): string {
    return join(this.host.home, ...parts);
  }

  get editor() {
    return this.page.locator(".composer-editor");
  }

  get dialog() {
    return this.page.getByRole("dialog");
  }

  button(name: string) {
    return this.page.getByRole("button", { name, exact: true }).first();
  }

  async press(...names: string[]): Promise<void> {
    for (const name of names) await this.button(name).click();
  }

  async choose(name: string): Promise<void> {
    await this.page.getByRole("radio", { name, exact: true }).click();
  }

  async fromMenu(menu: string, entry: string): Promise<void> {
    await this.press(menu);
    await this.page.getByRole("menuitem", { name: entry }).click();
  }

  async see(text: string | RegExp): Promise<void> {
    await this.page.getByText(text).first().waitFor();
  }

  /** Waits for the toast, and closes it: it may lie over what is pressed next. */
  async told(text: string): Promise<void> {
    const toast = this.page.locator(".toast-enter", { hasText: text }).first();
    await toast.getByRole("button").dispatchEvent("click");
    await toast.waitFor({ state: "detached" });
  }

  /** From the conversation that is shown, so that its folder counts. The toolbox looks for skills when it opens. */
  async openToolbox(tab = "Skills"): Promise<void> {
    await this.press("Toolbox");
    await this.choose(tab);
  }

  /** What the system's next file dialog answers. */
  async willPick(path: string, route: { path: string } = showOpenDialog): Promise<void> {
    const json = {
      success: true,
      data: { canceled: false, ...(route === showSaveDialog ? { path } : { paths: [path] }) },
    };
    await this.page.route(`**${route.path}`, (request) => request.fulfill({ json }), { times: 1 });
  }

  async newChatIn(workspace: string): Promise<void> {
    await this.press("New chat");
    await this.willPick(workspace);
    await this.fromMenu("Work folder", "Choose");
    await this.button("Stop using this folder").waitFor();
  }

  /** Sends what stands in the composer, and lets the model make these calls. Answers its last request as text. */
  async send(...calls: ToolCall[]): Promise<string> {
    const answer = `Answer ${++this.#turns}`;
    const steps = calls.map(([toolCall, input]) => ({ toolCall, arguments: input }));
    this.model.play(...(steps.length > 0 ? [steps] : []), [answer]);
    await this.editor.press("Enter");
    await this.page.locator(".message-list").getByText(answer, { exact: true }).waitFor();
    await this.page.getByRole("button", { name: "Stop", exact: true }).waitFor({ state: "detached" });
    return JSON.stringify(this.model.requests.at(-1)?.body);
  }

  async say(text: string, ...calls: ToolCall[]): Promise<string> {
    await this.editor.fill(text);
    return this.send(...calls);
  }
}
