import { firstName, INBOXES_CHECKED_EVENT, type InboxChecked } from "../../../shared/mail.ts";
import { realtimeClient } from "../../shell/api/RealtimeClient.ts";
import { sendNotification } from "../../shell/desktopBridge/notifications.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { mailSyncCoordinator } from "../MailSyncCoordinator.ts";
import { mailProvider } from "../mailProvider.ts";
import { MailRecords } from "./MailRecords.ts";
import { shownSubject } from "./presentation.ts";

/** The list of mails on the Mail page. */
export const shownRecords = new MailRecords(mailProvider, {
  arrived(messages) {
    const { newMail, newMailFrom, newMailCount } = getTexts(mailTexts).records;
    const [newest] = messages;
    const subject = shownSubject(newest);
    const title =
      messages.length === 1
        ? format(newMailFrom, { sender: firstName(newest.from) || newMail })
        : format(newMailCount, { count: messages.length });
    useToastStore.getState().addToast({ type: "info", title, message: subject });
    sendNotification(title, subject, { onlyWhenMinimized: true }).catch(() => {});
  },
  loadMoreFailed: (error) => showFailure(getTexts(mailTexts).records.loadMoreFailed, error),
});

export function refreshRecords(worksAgain?: (accountId: string) => boolean): void {
  void shownRecords.reload(worksAgain);
}

/** Keeps the list up to date while the window is visible. When it isn't, the host notifies the user of new mail. */
export function followInboxes(): () => void {
  const { failures } = mailSyncCoordinator;
  const refreshIfSeen = () => document.hidden || refreshRecords();
  const stopListening = [
    mailSyncCoordinator.subscribe(() => refreshRecords((accountId) => !failures.has(accountId))),
    realtimeClient.on<InboxChecked>(INBOXES_CHECKED_EVENT, (checked) => {
      failures.delete(checked.accountId);
      if (!document.hidden) refreshRecords((accountId) => accountId === checked.accountId);
    }),
  ];
  document.addEventListener("visibilitychange", refreshIfSeen);
  return () => {
    for (const stop of stopListening) stop();
    document.removeEventListener("visibilitychange", refreshIfSeen);
  };
}
