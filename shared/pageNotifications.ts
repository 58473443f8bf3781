/** A notification of the system that the host has a page show. */
export interface PageNotification {
  id: number;
  title: string;
  body: string;
  silent: boolean;
}

/** "denied": the system lets the browser show none. */
export type PageNotificationEvent = "show" | "click" | "close" | "error" | "denied";
