import { join } from "node:path";
import { openTarget } from "../../desktop/system/openTarget.ts";
import { SleepBlocker } from "../../desktop/system/SleepBlocker.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { NOTIFICATION_CLICKED_EVENT, type NotificationClickedEvent } from "../../shared/api/notifications.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import type { Build } from "../build.ts";
import { fixedAnswerRoutes } from "./fixedAnswerRoutes.ts";
import { NativeNotificationService } from "./NativeNotificationService.ts";
import { shellRoutes } from "./shellRoutes.ts";
import { notificationRoutes, pathRoutes, systemRoutes } from "./systemRoutes.ts";

interface SystemContext {
  dataDirectory: string;
  build: Build;
  window: AppWindow | undefined;
  publish(event: string, data: unknown): void;
}

export interface SystemDomain extends HostDomain {
  notifications: NativeNotificationService;
}

/** What the program does with the operating system apart from its window, such as notifications and file dialogs. */
export function createSystem({ dataDirectory, build, window, publish }: SystemContext): SystemDomain {
  const stateFile = join(dataDirectory, "notification-permission.json");
  const notifications = new NativeNotificationService(stateFile, window, (conversationId) =>
    publish(NOTIFICATION_CLICKED_EVENT, { conversationId } satisfies NotificationClickedEvent),
  );
  const sleepBlocker = new SleepBlocker("TavoAgent");
  // A web address that the page wants to open in a new window goes to the user's own browser. Other addresses are
  // ignored.
  window?.linkOpened.on((url) => {
    if (/^https?:/i.test(url)) openTarget(url).catch(() => {});
  });
  return {
    notifications,
    routes: (api) => {
      notificationRoutes(notifications)(api);
      systemRoutes(window, sleepBlocker)(api);
      pathRoutes(dataDirectory, build)(api);
      shellRoutes(window !== undefined)(api);
      fixedAnswerRoutes(api);
    },
    stop: () => sleepBlocker.stop(),
  };
}
