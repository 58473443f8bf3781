/*
 * Calls renderPage from the headless window's own page and checks that it returns a web page as
 * its scripts leave it, while a file's address and the host's own API are refused.
 */
import { expect, onTestFinished, test } from "vitest";
import { TestSite } from "../browser/support/TestSite.ts";
import { TestHost } from "../support/TestHost.ts";

test("the window's page has a web page rendered, but no file and nothing of the API", async () => {
  const [site, host] = await Promise.all([TestSite.start(), TestHost.start({ window: "headless" })]);
  onTestFinished(() => host.dispose().then(() => site.stop()));
  const page = await host.page();
  const render = (url: string) =>
    page.evaluate<string>(`__TAVOAGENT_BACKEND__.renderPage(${JSON.stringify(url)}, 90_000)`);

  // The source holds just 6 * 7, so 42 shows that the script ran.
  expect(await render(site.page("/sum", "<script>document.write(6 * 7)</script>"))).toContain("42");
  await expect(render(import.meta.url)).rejects.toThrow("ERR_DISALLOWED_URL_SCHEME");
  await expect(render(`${host.apiBase}/health`)).rejects.toThrow("ERR_BLOCKED_BY_CLIENT");
});
