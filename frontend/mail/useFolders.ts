import { useEffect, useState } from "react";
import type { MailAccountView } from "../../shared/mail.ts";
import { mailSyncCoordinator } from "./MailSyncCoordinator.ts";
import { mailProvider } from "./mailProvider.ts";

/**
 * The paths of an account's folders, or an empty list until they have been loaded. They are loaded again after each
 * refresh and each change of the accounts, because the first try may fail, for example for a wrong password.
 */
export function useFolders(account: MailAccountView | undefined): string[] {
  const [answer, setAnswer] = useState<{ accountId: string; paths: string[] }>();
  useEffect(() => {
    if (!account) return;
    const { id: accountId } = account;
    let isWanted = true;
    const read = () =>
      mailProvider.listFolders(accountId).then(
        (paths) => isWanted && setAnswer({ accountId, paths }),
        () => {},
      );
    void read();
    const stopListening = mailSyncCoordinator.subscribe(read);
    return () => {
      isWanted = false;
      stopListening();
    };
  }, [account]);
  return answer && answer.accountId === account?.id ? answer.paths : [];
}
