import { type RefObject, useCallback, useEffect } from "react";
import type { BrowserChatOverlayState } from "../../../shared/browserWindows.ts";
import type { Rectangle } from "../../../shared/Rectangle.ts";
import { sendText } from "../../chat/composer/send/sendDraft.ts";
import { MessageGroupProjector } from "../../chat/list/MessageGroupProjector.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useCoalescedVisualValue } from "../../messages/markdown/useCoalescedVisualValue.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { useReportedBounds } from "../useReportedBounds.ts";

/**
 * Time between two updates of an answer that is being written. Each update carries the whole turn, and the host would
 * not pass on more of them.
 */
const STREAMING_INTERVAL_MS = 100;
const EDGE_GAP = 8;

function update(state: Partial<BrowserChatOverlayState>): void {
  window.__TAVOAGENT_BROWSER_CHAT_OVERLAY_HOST__?.update(state).catch(() => {});
}

interface ChatOverlayHostProps {
  target: RefObject<HTMLElement | null>;
  /** How many pixels the chat has to leave free at the lower edge of `target`. */
  clearance?: number;
}

/**
 * While this is mounted, the open conversation floats over the lower edge of `target`, in a page of its own. The
 * component itself draws nothing.
 */
export function ChatOverlayHost({ target, clearance = 0 }: ChatOverlayHostProps) {
  const { locale } = useI18n();
  const theme = useSettingsStore((state) => state.theme);
  const conversationId = useChatStore((state) => state.activeConversationId);
  const current = useChatStore((state) => state.conversations[conversationId ?? ""]);
  const isRunning = current?.status === "running";
  const coalesced = useCoalescedVisualValue(current, isRunning, STREAMING_INTERVAL_MS);
  const { messages, workspacePath = null } = (coalesced?.id === current?.id ? coalesced : current) ?? {};

  useEffect(() => {
    const turn = new MessageGroupProjector().project(messages ?? []).at(-1) ?? [];
    const answers = turn.filter(({ role }) => role === "assistant");
    update({
      conversationId,
      workspacePath,
      isRunning,
      latestMessageGroup: answers.length > 0 ? answers : null,
    });
  }, [conversationId, workspacePath, isRunning, messages]);
  useEffect(() => update({ appearance: { theme, locale } }), [theme, locale]);

  const showWithin = useCallback(
    (bounds: Rectangle) =>
      update({ visible: true, bounds: { ...bounds, height: bounds.height - EDGE_GAP - clearance } }),
    [clearance],
  );
  useReportedBounds(target, showWithin);
  useEffect(() => {
    const stop = window.__TAVOAGENT_BROWSER_CHAT_OVERLAY_HOST__?.onSubmission(
      (submission) => void sendText(submission.conversationId, submission.text),
    );
    return () => {
      stop?.();
      update({ visible: false });
    };
  }, []);
  return null;
}
