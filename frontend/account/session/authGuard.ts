import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { hasAccountService } from "../accountClient.ts";
import { useAuthStore } from "../authStore.ts";
import { AuthGuardCoordinator } from "./AuthGuardCoordinator.ts";
import { checkAuth } from "./checkAuth.ts";
import { logout } from "./logout.ts";

/**
 * Checks each sign-in when it begins, when the user opens another view or conversation, and when the window gets the
 * focus; there is no timer. Returns the function that stops it.
 */
export function startAuthGuard(): () => void {
  const guard = new AuthGuardCoordinator({
    isLoggedIn: () => useAuthStore.getState().isLoggedIn,
    checkAuth,
    onKicked: (kickMessage) => void logout({ kickMessage, skipReload: true }),
    now: () => Date.now(),
  });
  const restart = () => {
    guard.stop();
    if (hasAccountService() && !useAuthStore.getState().isTokenUnreadable) guard.start();
  };
  const onNavigate = () => guard.onNavigate();
  const stops = [
    useAuthStore.subscribe(({ user }, before) => user !== before.user && restart()),
    useSettingsStore.subscribe(
      ({ viewMode, systemSettingsOpen }, before) =>
        (viewMode !== before.viewMode || systemSettingsOpen !== before.systemSettingsOpen) && onNavigate(),
    ),
    useChatStore.subscribe(
      ({ activeConversationId }, before) =>
        activeConversationId !== before.activeConversationId && onNavigate(),
    ),
  ];
  window.addEventListener("focus", onNavigate);
  restart();
  return function stopAuthGuard() {
    window.removeEventListener("focus", onNavigate);
    for (const stop of stops) stop();
    guard.stop();
  };
}
