/*
 * Answers the update routes of the host through a single service that is created on demand. Routes
 * and `start` ask `service()` for it. The first call that finds a key and an address, outside web
 * mode, imports the module and constructs the service, and later calls share it. Otherwise they
 * get `undefined`, which the routes turn into an "unavailable" answer or `null`.
 */
import * as updateApi from "../../shared/api/update.ts";
import { failingAs } from "../api/ApiFailure.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { handle } from "../api/handle.ts";
import type { RealtimeEventService } from "../api/RealtimeEventService.ts";
import type { Build } from "../build.ts";
import type { UpdateService } from "./UpdateService.ts";

interface UpdateContext {
  build: Build;
  events: RealtimeEventService;
  fetch: typeof fetch;
  quit: () => void;
  webMode: boolean;
}

const unavailable = { ok: false, unavailable: true } as const;

/** Keeps an installed build up to date, if it knows an address for updates. */
export function createUpdate({ build, events, fetch, quit, webMode }: UpdateContext): HostDomain {
  const { program, updateKey: publicKey, services } = build;
  // After an update, the program is started again with these arguments and variables. They are copied now, because this
  // process's search path will later begin with the program's own runtimes.
  const start = { args: process.argv.slice(2), env: { ...process.env } };
  let loaded: Promise<UpdateService> | undefined;
  const service = () => {
    // Read at each call, so an address that is set on `services` after this domain was created
    // still counts.
    const address = services.updates;
    if (webMode || !publicKey || !address) return undefined;
    // The promise is kept, not the finished service, so calls that arrive during the import share
    // one instance. Its feed keeps the address of the call that created it.
    loaded ??= import("./UpdateService.ts").then(({ UpdateService }) => {
      const feed = { address, publicKey, platform: process.platform, arch: process.arch, fetch };
      const emitEvent = (name: string, payload: unknown) => events.publish(name, payload);
      return new UpdateService({ program, feed, emitEvent, quit, start });
    });
    return loaded;
  };
  const act = (work: (updates: UpdateService) => unknown) =>
    failingAs("UPDATE_DOWNLOAD_ERROR", async () => {
      const updates = await service();
      if (!updates) return unavailable;
      await work(updates);
      return { ok: true } as const;
    });
  return {
    routes: (api) => {
      handle(api, updateApi.checkForUpdates, async () => {
        const updates = await service();
        if (!updates) return { currentVersion: "web", hasUpdate: false, unavailable: true } as const;
        return failingAs("UPDATE_CHECK_ERROR", () => updates.checkForUpdates());
      });
      handle(api, updateApi.downloadUpdate, () => act((updates) => updates.downloadUpdate()));
      handle(api, updateApi.readDownloadedUpdate, async () => (await service())?.downloadedUpdate ?? null);
      handle(api, updateApi.relaunchIntoUpdate, () => act((updates) => updates.installUpdate()));
    },
    start: service,
    // Looks at `loaded` instead of calling `service()`, so that stopping never loads the updater
    // just to stop it.
    stop: async () => (await loaded)?.stop(),
  };
}
