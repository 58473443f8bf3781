import { health } from "../../shared/api/health.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { conversationDeleted } from "../conversations/chat/conversationActions.ts";
import { callRoute } from "../shell/api/localApi.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { useBrowserPanelStore } from "./browserPanelStore.ts";
import { NO_PAGE_AREA, setNativeViewSuspended } from "./nativeViewSuspension.ts";

const log = createLogger("browser");

/** The ID of the welcome page's workbench. The conversation that the user begins there takes it over. */
const WELCOME_WORKBENCH = "__welcome__";

/** Shows the workbench of whichever conversation the user opens. */
export async function startBrowserPanel(): Promise<Stop | undefined> {
  const bridge = window.__TAVOAGENT_BROWSER__;
  if (!bridge) return undefined;
  // The host's services may not be ready yet. This request waits for them; a call through the bridge would fail.
  await callRoute(health, {});
  // After a reload, the host still shows the web page and the chat overlay that were open before it.
  setNativeViewSuspended(NO_PAGE_AREA, true);
  void window.__TAVOAGENT_BROWSER_CHAT_OVERLAY_HOST__?.update({ visible: false });
  const { initialize, setConversation, migrateSession, closeSession } = useBrowserPanelStore.getState();
  const warn = (error: unknown) => log.warn("The workbench could not follow", error);

  let switching = 0;
  /** Switches to the conversation's workbench. The web page is hidden until the panel shows that workbench's tabs. */
  const follow = async (conversationId: string | null) => {
    setNativeViewSuspended("switching", ++switching > 0);
    await setConversation(conversationId ?? WELCOME_WORKBENCH).catch(warn);
    setNativeViewSuspended("switching", --switching > 0);
  };

  await initialize();
  const stops = [
    useChatStore.subscribe(({ activeConversationId: id }, before) => {
      if (id === before.activeConversationId) return;
      if (id && before.activeConversationId === null && !before.conversationIndex.has(id)) {
        migrateSession(WELCOME_WORKBENCH, id).catch(warn);
      }
      void follow(id);
    }),
    conversationDeleted.on((id) => void closeSession(id).catch(warn)),
    bridge.onFailure?.(async (failure) => {
      (await import("./panel/panelCommands.ts")).showPanelFailure(failure);
    }),
  ];
  void follow(useChatStore.getState().activeConversationId);
  return () => {
    for (const stop of stops) stop?.();
  };
}
