/** A notification of the system that the host has a page show. */
export interface PageNotification {
  id: number;
  title: string;
  body: string;
  silent: boolean;
}

/** What happened to a notification. "denied": the system does not let the browser show any. */
export type PageNotificationEvent = "show" | "click" | "close" | "error" | "denied";
