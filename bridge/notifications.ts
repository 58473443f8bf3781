// Shows the host's notifications through the browser, and reports what happens to each.
import type { PageNotification, PageNotificationEvent } from "../shared/pageNotifications.ts";
import { desktop } from "./channel.ts";

desktop.on<PageNotification>("notification:show", ({ id, title, ...options }) => {
  const report = (event: PageNotificationEvent, detail = "") => {
    desktop.invoke("notification:event", id, event, detail).catch(() => {});
  };
  if (Notification.permission === "denied") {
    report("denied");
    return;
  }
  try {
    const notification = new Notification(title, { ...options, icon: "/icon.png" });
    for (const event of ["show", "click", "close", "error"] as const) {
      notification.addEventListener(event, () => report(event));
    }
  } catch (error) {
    report("error", String(error));
  }
});
