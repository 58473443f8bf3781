import { type Nothing, route } from "./route.ts";

export type NotificationResult =
  | { shown: true }
  | {
      shown: false;
      reason: "window-active" | "runtime-unavailable" | "unsupported" | "show-failed";
      error?: string;
    };

export interface NotificationPermission {
  status: "unknown" | "granted" | "denied";
}

/** Published when the user has clicked a notification about a conversation. */
export const NOTIFICATION_CLICKED_EVENT = "notification:clicked";

export interface NotificationClickedEvent {
  conversationId: string;
}

export const sendNotification = route<
  {
    title: string;
    body: string;
    onlyWhenMinimized?: boolean;
    /** The conversation that a click on the notification opens. */
    conversationId?: string;
  },
  NotificationResult
>("POST", "/notification/send");
export const readNotificationPermission = route<Nothing, NotificationPermission>(
  "GET",
  "/notification/permission",
);
/** If it isn't known yet whether the system allows notifications, shows a silent one to find out. */
export const requestNotificationPermission = route<Nothing, NotificationPermission>(
  "POST",
  "/notification/request-permission",
);
