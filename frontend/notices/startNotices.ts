/*
 * Registers the page's notice channels, keeps the badges in step with what the user looks at, and
 * then empties the host's inbox. New notices reach the functions registered here through the
 * pipeline. A return to the window clears the icon's count and drains the inbox again. The `Stop`
 * that is returned undoes each registration.
 */
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { conversationDeleted } from "../conversations/chat/conversationActions.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import { FOCUS_CHANGED, onFocusChanged } from "../shell/desktopBridge/events.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { noticePipeline } from "../shell/notices/NoticePipeline.ts";
import { useNoticeBadgeStore } from "../shell/notices/noticeBadgeStore.ts";
import { cachedContextProvider, drainPendingInbox } from "./deliveryContext.ts";
import {
  bumpDockBadge,
  clearDockBadge,
  handleSystemNotification,
  initNotifications,
  showNoticeToast,
} from "./noticeChannels.ts";
import { announceRuns } from "./runNotices.ts";

/** Connects the notice pipeline with the main window, and shows the notices that waited in the host's inbox. */
export async function startNotices(): Promise<Stop> {
  // Not awaited, so a permission question that stays open does not hold up the other channels.
  void initNotifications();
  noticePipeline.setContextProvider(cachedContextProvider);
  const { increment, clear } = useNoticeBadgeStore.getState();
  const stops = [
    noticePipeline.registerChannel("sidebar_badge", (_, { conversationId: id }) => id && increment(id)),
    noticePipeline.registerChannel("menubar", bumpDockBadge),
    noticePipeline.registerChannel("system_notification", handleSystemNotification),
    noticePipeline.registerChannel("main_window_toast", showNoticeToast),
    noticePipeline.registerChannel("chat_card", showNoticeToast),
    useChatStore.subscribe(({ activeConversationId: id }, before) => {
      // The store reports other changes too. Only a switch to another conversation clears that
      // conversation's badge.
      if (id && id !== before.activeConversationId) clear(id);
    }),
    conversationDeleted.on(clear),
    reportFocusChanges(),
    announceRuns(),
    await onFocusChanged(({ payload: focused }) => {
      // Losing the focus needs no action here; only a return counts as having seen the notices.
      if (!focused) return;
      clearDockBadge();
      void drainPendingInbox(true);
    }),
  ];
  // Comes after the registrations, so that the waiting notices find their channels.
  void drainPendingInbox();
  return () => {
    for (const stop of stops) stop();
  };
}

/** Reports focus changes to the page's own listeners, without a detour through the host. */
function reportFocusChanges(): Stop {
  // The state last reported. `look` compares with it, so a "blur" during which the document keeps
  // its focus delivers nothing, and two events for one change deliver once.
  let focused = document.hasFocus();
  const look = () => {
    if (focused === document.hasFocus()) return;
    focused = !focused;
    realtimeClient.deliver(FOCUS_CHANGED, focused);
  };
  const listening = new AbortController();
  // Both listeners share one signal, so a single abort removes them.
  for (const event of ["focus", "blur"]) addEventListener(event, look, { signal: listening.signal });
  return () => listening.abort();
}
