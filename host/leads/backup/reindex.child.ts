// Runs in a process of its own: for a large file this takes seconds, during which the host would answer nothing.
import { answerAside } from "../../../runtime/aside/runAside.ts";
import { openLeadConnection } from "../database/CachedStatementDatabase.ts";

answerAside((databasePath: string) => {
  const leads = openLeadConnection(databasePath);
  try {
    leads.exec("REINDEX");
  } finally {
    leads.close();
  }
});
