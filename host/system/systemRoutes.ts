import { existsSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { FastifyInstance } from "fastify";
import { readClipboardText } from "../../desktop/system/clipboard.ts";
import { readRegion } from "../../desktop/system/readRegion.ts";
import type { SleepBlocker } from "../../desktop/system/SleepBlocker.ts";
import { userFolder } from "../../desktop/system/userFolders.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import * as notificationApi from "../../shared/api/notifications.ts";
import * as paths from "../../shared/api/paths.ts";
import * as system from "../../shared/api/system.ts";
import { ApiFailure, unavailable } from "../api/ApiFailure.ts";
import { handle } from "../api/handle.ts";
import type { Build } from "../build.ts";
import { log } from "../log.ts";
import { getMachineId } from "./machineId.ts";
import type { NativeNotificationService } from "./NativeNotificationService.ts";

const done = { ok: true } as const;

export function notificationRoutes(notifications: NativeNotificationService) {
  return (api: FastifyInstance): void => {
    handle(
      api,
      notificationApi.sendNotification,
      async ({ title, body, onlyWhenMinimized, conversationId }) => {
        const result = await notifications.send({
          title: String(title || "TavoAgent"),
          body: String(body ?? ""),
          onlyWhenMinimized: Boolean(onlyWhenMinimized),
          conversationId: typeof conversationId === "string" ? conversationId : undefined,
        });
        if (!result.shown && result.reason !== "window-active") {
          log("notification", "Native notification was not shown:", JSON.stringify(result));
        }
        return result;
      },
    );
    handle(api, notificationApi.readNotificationPermission, () => ({
      status: notifications.getPermissionStatus(),
    }));
    handle(api, notificationApi.requestNotificationPermission, async () => ({
      status: await notifications.requestPermission(),
    }));
  };
}

export function systemRoutes(window: AppWindow | undefined, sleepBlocker: SleepBlocker) {
  return (api: FastifyInstance): void => {
    handle(api, system.setPreventSleep, async ({ enabled }) => {
      if (typeof enabled !== "boolean") {
        throw new ApiFailure("INVALID_PARAMS", "enabled must be a boolean");
      }
      const failure = (verb: string) =>
        new ApiFailure("PREVENT_SLEEP_FAILED", `Sleep prevention could not be ${verb}`, 500);
      const result = await (enabled ? sleepBlocker.start() : sleepBlocker.stop()).catch((error) => {
        log("http-server", "Failed to update sleep prevention:", error);
        throw failure("updated");
      });
      if (result === "missing") throw unavailable("Sleep prevention");
      if (result === "failed") throw failure("enabled");
      if (!enabled && sleepBlocker.active) throw failure("disabled");
      return { enabled: sleepBlocker.active, active: sleepBlocker.active };
    });
    handle(api, system.readMachineId, async () => ({ machineId: await getMachineId() }));
    handle(api, system.readRegion, async () => ({ locale: await readRegion() }));
    handle(api, system.setNoticeCount, async ({ count }) => {
      // Shows on the window's icon how many notices have come since the user last looked. Only some systems can do
      // that; the others ignore it.
      const number = Math.max(0, Math.trunc(Number(count) || 0));
      await window?.evaluate(`navigator.setAppBadge?.(${number})`).catch(() => {});
      return done;
    });
    handle(api, system.readClipboardText, async () => {
      // While the window has the focus, its page can read the clipboard itself, without another program.
      const seen = window?.state?.focused
        ? await window.evaluate<string>("navigator.clipboard.readText().catch(() => undefined)")
        : undefined;
      const text = seen ?? (await readClipboardText());
      if (text === undefined) throw unavailable("The clipboard");
      return { text };
    });
    handle(api, system.captureScreen, async () => {
      const screen = await window?.evaluate<{ width: number; height: number }>(
        "({ width: screen.width, height: screen.height })",
      );
      return screen ? { base64: "", ...screen } : { base64: "", width: 0, height: 0, unavailable: true };
    });
  };
}

export function pathRoutes(dataDirectory: string, { program, resources }: Build) {
  const folders: Record<paths.KnownFolder, () => string | Promise<string>> = {
    home: homedir,
    "app-data": () => dataDirectory,
    app: () => program,
    temp: tmpdir,
    desktop: () => userFolder("desktop"),
    documents: () => userFolder("documents"),
    downloads: () => userFolder("downloads"),
  };
  return (api: FastifyInstance): void => {
    handle(api, paths.readKnownFolder, async ({ folder }) => {
      const name = String(folder);
      if (!Object.hasOwn(folders, name)) throw new ApiFailure("INVALID_PARAMS", "Unknown folder");
      return { path: await folders[name as paths.KnownFolder]() };
    });
    handle(api, paths.resolvePath, ({ segments }) => {
      if (!Array.isArray(segments) || segments.some((segment) => typeof segment !== "string")) {
        throw new ApiFailure("INVALID_PARAMS", "segments must be a list of texts");
      }
      return { path: resolve(...segments) };
    });
    handle(api, paths.resolveResource, ({ resource }) => {
      if (typeof resource !== "string" || resource === "") {
        throw new ApiFailure("INVALID_PARAMS", "resource is required");
      }
      const shipped = join(resources, resource);
      return { path: existsSync(shipped) ? shipped : join(process.cwd(), resource) };
    });
    handle(api, paths.readPlatform, () => ({ platform: process.platform }));
  };
}
