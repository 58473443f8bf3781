import { create } from "zustand";
import {
  type MailAccountView,
  type MailMessage,
  type MailMessageKey,
  type MailMessageSummary,
  mailKey,
} from "../../shared/mail.ts";
import { format, getTexts } from "../shell/i18n/language.ts";
import { mailTexts } from "../shell/i18n/texts/mail.ts";
import { failureText, showFailure } from "../shell/toasts/showFailure.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";
import type { MailMode } from "./list/MailRecords.ts";
import { refreshRecords, shownRecords } from "./list/shownRecords.ts";
import { ALL_ACCOUNTS, mailSyncCoordinator } from "./MailSyncCoordinator.ts";
import { mailProvider } from "./mailProvider.ts";

interface MailView {
  /** An account's id, or `ALL_ACCOUNTS`. */
  filterId: string;
  mode: MailMode;
  /** The path of a folder; empty for the default folder of each account. */
  mailbox: string;
}

interface MailPageState extends MailView {
  /** Undefined until the accounts have been loaded. */
  accounts: MailAccountView[] | undefined;
  accountsError: string;
  query: string;
  /** How many refreshes are running. */
  syncs: number;
  /** The selected mails, by `mailKey`. */
  selection: ReadonlyMap<string, MailMessageKey>;
  isDeleting: boolean;
  /** The key of the mail that was clicked last, while it is being loaded. */
  openingKey: string | undefined;
  openMessage: MailMessage | undefined;
}

const nothingChosen = { selection: new Map(), openingKey: undefined, openMessage: undefined };

/** Account, folder and search text are kept here, so they are still set when the user comes back to the page. */
export const useMailPageStore = create<MailPageState>(() => ({
  accounts: undefined,
  accountsError: "",
  filterId: ALL_ACCOUNTS,
  mode: "inbox",
  mailbox: "",
  query: "",
  syncs: 0,
  isDeleting: false,
  ...nothingChosen,
}));

const { getState, setState } = useMailPageStore;

export async function loadAccounts(): Promise<void> {
  try {
    const accounts = await mailProvider.connect();
    const { filterId, accounts: known } = getState();
    const isGone = filterId !== ALL_ACCOUNTS && !accounts.some(({ id }) => id === filterId);
    if (isGone) showView({ filterId: ALL_ACCOUNTS });
    // Only set if the accounts have really changed, because a new array makes the list of mails start afresh.
    const hasChanged = JSON.stringify(accounts) !== JSON.stringify(known);
    if (hasChanged) mailSyncCoordinator.failures.clear();
    setState({ accountsError: "", ...(hasChanged && { accounts, mailbox: "", selection: new Map() }) });
  } catch (error) {
    setState({ accountsError: failureText(error) });
  }
}

/** Shows another account or folder. Deselects all mails, or some that nobody sees would be deleted with others. */
export function showView(change: Partial<MailView>): void {
  setState({ mailbox: "", ...change, ...nothingChosen });
}

// Deselects mails that a refresh has removed from the list.
shownRecords.store.subscribe(({ items }) => {
  const { selection } = getState();
  if (selection.size === 0) return;
  const shown = new Set(items.map(mailKey));
  const stillShown = [...selection].filter(([key]) => shown.has(key));
  if (stillShown.length < selection.size) setState({ selection: new Map(stillShown) });
});

export function leavePage(): void {
  setState(nothingChosen);
}

export async function synchronize(): Promise<void> {
  setState(({ syncs }) => ({ syncs: syncs + 1 }));
  await mailSyncCoordinator.refreshAccount(getState().filterId);
  setState(({ syncs }) => ({ syncs: syncs - 1 }));
}

export function setSelected(message: MailMessageKey, isSelected: boolean): void {
  const selection = new Map(getState().selection);
  if (isSelected) selection.set(mailKey(message), message);
  else selection.delete(mailKey(message));
  setState({ selection });
}

/** Removes a mail that was moved or deleted from the list and from the selection. */
export function forgetMessage(message: MailMessageKey): void {
  setSelected(message, false);
  shownRecords.remove(message);
}

/** Loads and shows a mail. If the user clicks several, only the last one is shown, whichever is loaded first. */
export async function openDetail(summary: MailMessageSummary): Promise<void> {
  const key = mailKey(summary);
  const isWanted = () => getState().openingKey === key;
  if (isWanted()) return;
  setState({ openingKey: key });
  try {
    const message = await mailProvider.getMessage(summary);
    if (!isWanted()) return;
    setState({ openingKey: undefined, openMessage: { ...message, unread: false } });
    if (summary.unread) {
      mailProvider.markRead(summary, true).then(
        () => {
          shownRecords.setRead(summary);
          refreshRecords();
        },
        () => {},
      );
    }
  } catch (error) {
    if (!isWanted()) return;
    setState({ openingKey: undefined });
    showFailure(getTexts(mailTexts).page.readMessageFailed, error);
  }
}

/** Closes the dialog if it still shows this mail. It may show another by the time an action on this one has ended. */
export function closeDetail(message: MailMessageKey): void {
  const { openMessage } = getState();
  if (openMessage && mailKey(openMessage) === mailKey(message)) setState({ openMessage: undefined });
}

/** Deletes the selected mails. Those that cannot be deleted stay selected. */
export async function deleteSelected(): Promise<void> {
  const messages = [...getState().selection.values()];
  if (messages.length === 0) return;
  setState({ isDeleting: true });
  const outcomes = await Promise.allSettled(
    messages.map(async (message) => {
      await mailProvider.deleteMessage(message);
      forgetMessage(message);
      closeDetail(message);
    }),
  );
  setState({ isDeleting: false });
  refreshRecords();
  const { deleteFailed, deletedCount } = getTexts(mailTexts).page;
  const failure = outcomes.find((outcome) => outcome.status === "rejected");
  if (failure) return showFailure(deleteFailed, failure.reason);
  useToastStore
    .getState()
    .addToast({ type: "success", title: format(deletedCount, { count: messages.length }) });
}
