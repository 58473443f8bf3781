/*
 * Lets the user choose a period in days and delete the old conversations that it covers. A press
 * collects the candidates from the chat store, asks for confirmation, and hands their ids to the
 * store for deletion. The chosen period is kept only in this row, so it is 90 days again after
 * each mount.
 */
import { useState } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { frontendConfirmationService } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Select } from "../../shell/ui/Select.tsx";
import { findConversationsEligibleForRetentionCleanup, RETENTION_PERIODS } from "../retentionCleanup.ts";
import { SettingsRow } from "./SettingsRow.tsx";

/** Deletes old conversations when the user asks for it, never by itself. */
export function RetentionCleanupRow() {
  const { t, format } = useI18n();
  const [retentionDays, setRetentionDays] = useState(90);
  const texts = t.settings;

  const cleanUp = async () => {
    // The list is taken once, before the question. The number in the question, the deleted ids and
    // the number in the final message all come from it, so they agree even if the store changes
    // while the dialog is open.
    const old = findOldConversations(retentionDays);
    const { addToast } = useToastStore.getState();
    if (old.length === 0) {
      addToast({ type: "info", title: texts.cleanupNothingFound });
      return;
    }
    const isConfirmed = await frontendConfirmationService.confirm({
      variant: "danger",
      title: format(texts.cleanupConfirmTitle, { count: old.length }),
      message: format(texts.cleanupConfirmMessage, { days: retentionDays }),
      confirmText: t.common.delete,
    });
    if (!isConfirmed) return;
    useChatStore.getState().deleteConversations(old.map(({ id }) => id));
    addToast({ type: "success", title: format(texts.cleanupOldConversationsDone, { count: old.length }) });
  };

  return (
    <SettingsRow label={texts.cleanupOldConversations} hint={texts.cleanupHint}>
      <Select
        className="w-40"
        value={String(retentionDays)}
        onChange={(value) => setRetentionDays(Number(value))}
        options={RETENTION_PERIODS.map((days) => ({
          value: String(days),
          label: format(texts.cleanupPeriod, { days }),
        }))}
      />
      <Button variant="outline" className="h-9" onClick={() => void cleanUp()}>
        {texts.cleanUp}
      </Button>
    </SettingsRow>
  );
}

function findOldConversations(retentionDays: number) {
  const { conversationIndex, conversations, activeConversationId } = useChatStore.getState();
  const entries = [...conversationIndex.values()];
  // Pinned, active and running conversations are named as protected. An id from the index may have
  // no entry in `conversations`; it then counts as not running, and only the other two tests
  // decide.
  const isProtected = ({ id, pinned }: (typeof entries)[number]) =>
    pinned || id === activeConversationId || conversations[id]?.status === "running";
  return findConversationsEligibleForRetentionCleanup(entries, {
    retentionDays,
    protectedConversationIds: new Set(entries.filter(isProtected).map(({ id }) => id)),
  });
}
