import { afterAll, afterEach, beforeAll, beforeEach, expect, vi } from "vitest";
import { setLanguage } from "../../frontend/shell/i18n/language.ts";
import { TestCloud } from "../support/cloud/TestCloud.ts";
import { TestHost } from "../support/TestHost.ts";

/** Lets the tests of one file run the page's modules without a browser, against a real host and the stand-ins. */
export function pageInNode() {
  // Empty until beforeAll has run, so callers must read host and cloud inside their tests and not
  // take them out at the top.
  const world = {} as { host: TestHost; cloud: TestCloud };
  beforeAll(async () => {
    [world.host, world.cloud] = await Promise.all([TestHost.start(), TestCloud.start()]);
    const { host, cloud } = world;
    const items = new Map<string, string>();
    const localStorage = {
      // A missing name gives null, as in a browser, and not the map's undefined.
      getItem: (name: string) => items.get(name) ?? null,
      setItem: (name: string, value: string) => items.set(name, value),
      removeItem: (name: string) => items.delete(name),
    };
    const services = { account: cloud.account.url, token: cloud.token.url };
    vi.stubGlobal("localStorage", localStorage);
    vi.stubGlobal(
      "window",
      Object.assign(new EventTarget(), {
        localStorage,
        __TAVOAGENT_CONFIG__: { apiBase: host.apiBaseInNode, apiToken: host.apiToken, services },
      }),
    );
  });
  beforeEach(() => setLanguage("zh-CN"));
  afterEach(() => expect(world.cloud.refusals).toEqual([]));
  afterAll(async () => {
    await Promise.all([world.host.dispose(), world.cloud.stop()]);
    vi.unstubAllGlobals();
  });
  return world;
}
