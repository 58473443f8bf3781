/*
 * Brings a notice to the user as a system notification, a toast or a count on the program's icon.
 * `initNotifications` has to obtain the permission first: until then `handleSystemNotification`
 * drops a notice without sending or counting it. Toasts do not depend on that permission. The
 * count is the size of `unseen`, which grows only while the document lacks the focus and goes back
 * to zero through `clearDockBadge`.
 */
import { setNoticeCount } from "../../shared/api/system.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { callRoute } from "../shell/api/localApi.ts";
import {
  isPermissionGranted,
  requestPermission,
  sendNotification,
} from "../shell/desktopBridge/notifications.ts";
import { format, getTexts } from "../shell/i18n/language.ts";
import { updatesTexts } from "../shell/i18n/texts/updates.ts";
import { type Notice, payloadText } from "../shell/notices/Notice.ts";
import { getBody, summarize } from "../shell/notices/noticeTexts.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";

let mayNotify = false;
/** Ids of the notices that the program's icon counts. One notice may arrive through two channels, and counts once. */
const unseen = new Set<string>();

/**
 * Asks the user only when the permission has not been granted yet. A failure is logged and gives
 * false, so callers need not catch anything.
 */
export async function initNotifications(): Promise<boolean> {
  try {
    mayNotify = (await isPermissionGranted()) || (await requestPermission());
    return mayNotify;
  } catch (error) {
    console.warn("[Notification] Failed to initialize:", error);
    return false;
  }
}

export async function handleSystemNotification(notice: Notice): Promise<void> {
  const body = getBody(notice);
  if (!mayNotify || !body) return;
  await sendNotification(titleOf(notice), body, {
    onlyWhenMinimized: notice.type === "task_complete",
    conversationId: payloadText(notice, "conversationId"),
  }).catch(() => {});
  // Also reached when sending failed, because the rejection is swallowed above; the icon then
  // still counts the notice.
  bumpDockBadge(notice);
}

/** The program's icon counts what has happened since the user last looked at the window. */
export function bumpDockBadge({ id }: Notice): void {
  // `add` returns the set itself, so the size includes this notice: a first id shows 1, the same
  // id again still 1, another id 2.
  if (!document.hasFocus()) showCount(unseen.add(id).size);
}

export function clearDockBadge(): void {
  // Spares the host a request each time the window gets the focus with nothing counted.
  if (unseen.size === 0) return;
  unseen.clear();
  showCount(0);
}

function showCount(count: number): void {
  callRoute(setNoticeCount, { count }).catch(() => {});
}

function titleOf(notice: Notice): string {
  return notice.type === "update_available" ? getTexts(updatesTexts).newVersionAvailable : summarize(notice);
}

export function showNoticeToast(notice: Notice): void {
  const { addToast } = useToastStore.getState();
  const toast = { type: "info", title: titleOf(notice) } as const;
  if (notice.type !== "update_available") {
    addToast({ ...toast, message: getBody(notice), duration: 6000 });
    return;
  }
  const texts = getTexts(updatesTexts);
  addToast({
    ...toast,
    message: format(texts.comesInBackground, { version: payloadText(notice, "version") }),
    actions: [
      { label: texts.showDetails, onClick: () => useSettingsStore.getState().openSystemSettings("about") },
    ],
  });
}
