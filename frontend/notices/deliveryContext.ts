import { useChatStore } from "../conversations/chat/chatStore.ts";
import { invoke } from "../shell/api/invoke.ts";
import { noticePipeline } from "../shell/notices/NoticePipeline.ts";
import { defaultContext, type NoticeGateContext } from "../shell/notices/noticeRules.ts";

const FULLSCREEN_CACHE_MS = 5000;

let fullscreen: { app: string | null; until: number } = { app: null, until: 0 };

async function getFullscreenApp(now: number): Promise<string | null> {
  if (now < fullscreen.until) return fullscreen.app;
  const answer = await invoke<{ is_fullscreen: boolean; app_name?: string | null }>("check_fullscreen").catch(
    () => undefined,
  );
  const app = answer?.is_fullscreen ? (answer.app_name ?? "unknown") : null;
  fullscreen = { app, until: now + FULLSCREEN_CACHE_MS };
  return app;
}

/** Uses the last known state of the screen instead of asking the host, so that a notice is decided at once. */
export function cachedContextProvider(now: number): NoticeGateContext {
  return {
    ...defaultContext(now),
    // `hasFocus` stays true while an embedded frame has the focus, although the window then fires "blur".
    mainWindowFocused: document.hasFocus(),
    currentConversationId: useChatStore.getState().activeConversationId,
    fullscreenApp: fullscreen.app,
  };
}

async function assembleGateContext(now: number): Promise<NoticeGateContext> {
  await getFullscreenApp(now);
  return cachedContextProvider(now);
}

/**
 * Shows the notices that wait in the host's inbox, unless another program fills the screen. With `focused` the user has
 * just come back to this window, so no other program does.
 */
export async function drainPendingInbox(focused = false): Promise<void> {
  try {
    const context = focused
      ? { ...cachedContextProvider(Date.now()), mainWindowFocused: true, fullscreenApp: null }
      : await assembleGateContext(Date.now());
    if (!context.fullscreenApp) await noticePipeline.drainInbox(context);
  } catch (error) {
    console.warn("[App] Notice inbox drain error:", error);
  }
}
