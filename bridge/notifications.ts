// Shows notifications for the host. Runs together with channel.ts.
import type { PageChannel } from "../shared/bridge.ts";
import type { PageNotification, PageNotificationEvent } from "../shared/pageNotifications.ts";

declare const desktop: PageChannel;

desktop.on<PageNotification>("notification:show", ({ id, title, ...options }) => {
  const report = (event: PageNotificationEvent, detail = "") => {
    desktop.invoke("notification:event", id, event, detail).catch(() => {});
  };
  if (Notification.permission === "denied") {
    report("denied");
    return;
  }
  try {
    const notification = new Notification(title, options);
    for (const event of ["show", "click", "close", "error"] as const) {
      notification.addEventListener(event, () => report(event));
    }
  } catch (error) {
    report("error", String(error));
  }
});
