import type { Page } from "playwright-core";
import type { ModelServer } from "./modelServer/ModelServer.ts";

/** For the host's start: the scripted model answers in the place of the outside model services. */
export const answeredBy = ({ url }: ModelServer) => ({
  TAVOAGENT_VENDOR_HOSTS: `openrouter.ai=${url} api.deepseek.com=${url}`,
});

/** So long that no part of it turns up in files by chance. */
export const TEST_KEY = "sk-test-9d41c07e52b8";

/** Adds DeepSeek in the settings, as a user does. */
export async function connectModel(page: Page): Promise<void> {
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  for (const name of ["Settings", "Add provider", "DeepSeek"]) await press(name);
  await page.getByLabel("API key", { exact: true }).fill(TEST_KEY);
  await press("Save");
  await closeSettings(page);
}

export async function closeSettings(page: Page): Promise<void> {
  // A toast has such a button too.
  const settings = page.getByRole("dialog", { name: "Settings", exact: true });
  await settings.getByRole("button", { name: "Close", exact: true }).first().click();
  await settings.waitFor({ state: "detached" });
}
