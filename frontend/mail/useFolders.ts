import { useEffect, useState } from "react";
import { mailProvider } from "./mailProvider.ts";

/** The paths of an account's folders; none while they are read, or when they cannot be. */
export function useFolders(accountId: string): string[] {
  const [answer, setAnswer] = useState<{ accountId: string; paths: string[] }>();
  useEffect(() => {
    let isWanted = true;
    mailProvider.listFolders(accountId).then(
      (paths) => isWanted && setAnswer({ accountId, paths }),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [accountId]);
  return answer?.accountId === accountId ? answer.paths : [];
}
