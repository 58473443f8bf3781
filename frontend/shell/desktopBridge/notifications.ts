import * as notifications from "../../../shared/api/notifications.ts";
import { callRoute } from "../api/localApi.ts";

export function sendNotification(
  title: string,
  body: string,
  options: { onlyWhenMinimized?: boolean; conversationId?: string } = {},
): Promise<notifications.NotificationResult> {
  return callRoute(notifications.sendNotification, { title, body, ...options });
}

export async function isPermissionGranted(): Promise<boolean> {
  return (await callRoute(notifications.readNotificationPermission, {})).status === "granted";
}

export async function requestPermission(): Promise<boolean> {
  return (await callRoute(notifications.requestNotificationPermission, {})).status === "granted";
}
