import type { Page } from "playwright-core";
import { answeredBy, connectModel } from "./connectModel.ts";
import { ModelServer } from "./modelServer/ModelServer.ts";
import { TestHost } from "./TestHost.ts";

/** A fresh program and its window, where a scripted model answers. The caller ends host and model, in this order. */
export async function openChatWindow(env: Record<string, string> = {}, home?: string) {
  const model = await ModelServer.start();
  const host = await TestHost.start({ window: "headless", home, env: { ...answeredBy(model), ...env } });
  const page = await host.page();
  await connectModel(page);
  return { model, host, page };
}

/** Until no conversation of the sidebar is running. The pointer hides the mark of the row that it rests on. */
export function allRest(page: Page): Promise<void> {
  const running = page.getByRole("img", { name: "Conversation in progress", includeHidden: true });
  return running.first().waitFor({ state: "detached" });
}

/** In the conversation that is shown; a side chat beside it has a composer of its own. */
export async function sendMessage(page: Page, text: string): Promise<void> {
  const composer = page.locator("main .composer-editor");
  await composer.fill(text);
  await composer.press("Enter");
}
