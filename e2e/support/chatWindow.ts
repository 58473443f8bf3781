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

/**
 * Until the page goes, a growing answer is stored only when a call of it begins or ends, and not every ten seconds too: a
 * slow machine would have more of it on disk than a quick one.
 */
export function storeOnlyAtCalls(page: Page): Promise<void> {
  return page.evaluate(() => {
    const wait = setTimeout;
    const held = (run: () => void, ms?: number) => wait(run, ms === 10_000 ? 2 ** 30 : ms);
    Object.assign(globalThis, { setTimeout: held });
  });
}
