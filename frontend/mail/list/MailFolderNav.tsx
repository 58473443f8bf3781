import { useStore } from "zustand";
import type { MailAccountView } from "../../../shared/mail.ts";
import { folderOfKind } from "../../../shared/mailFolders.ts";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";
import { showView, useMailPageStore } from "../mailPageStore.ts";
import { useFolders } from "../useFolders.ts";
import { presentFolders } from "./presentation.ts";
import { shownRecords } from "./shownRecords.ts";

export function MailFolderNav({ account }: { account: MailAccountView }) {
  const { imap } = account;
  const { navLabel } = useTexts(mailTexts).folders;
  const { mode, mailbox } = useMailPageStore();
  const paths = useFolders(account);
  const folders = presentFolders(paths, imap.defaultMailbox);
  const shownPath = useStore(shownRecords.store, ({ items }) => items[0]?.mailbox);
  // An account may have several sent folders, and the server decides which one is shown. So its path is taken from the
  // mails in the list.
  const sentPath = shownPath ?? folderOfKind("sent", paths);
  const selectedPath = mailbox || (mode === "inbox" ? imap.defaultMailbox : sentPath);
  return (
    <nav
      aria-label={navLabel}
      className="flex shrink-0 gap-1 overflow-x-auto px-5 pt-1 pb-2 [scrollbar-width:none]"
      // There is no scroll bar, so the mouse wheel has to move the folders sideways.
      onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy(deltaY, 0)}
    >
      {folders.map(({ path, label, kind }) => (
        <button
          key={path}
          type="button"
          title={path}
          aria-current={path === selectedPath ? "page" : undefined}
          className={classNames(
            "h-7 shrink-0 rounded-row px-2.5 text-list transition-colors duration-120",
            path === selectedPath
              ? "bg-accent-soft font-medium text-accent"
              : "text-secondary hover:bg-hover",
          )}
          // In a sent folder the list shows the recipients, not the sender.
          onClick={() => showView({ mailbox: path, mode: kind === "sent" ? "sent" : "inbox" })}
        >
          {label}
        </button>
      ))}
    </nav>
  );
}
