// Runs in a process of its own: checking a large copy takes seconds, during which the host would answer nothing.
import { DatabaseSync } from "node:sqlite";
import { answerAside } from "../../../runtime/aside/runAside.ts";

answerAside((path: string) => {
  const copy = new DatabaseSync(path);
  try {
    // The copy inherits the WAL journal mode, in which every reader would leave two more files beside it.
    copy.exec("PRAGMA journal_mode = DELETE");
    // `quick_check` would overlook damaged indexes, with which customers are found twice or not at all.
    return String(copy.prepare("PRAGMA integrity_check(1)").get()?.integrity_check);
  } catch (error) {
    // Some damage makes the check itself fail.
    return (error as Error).message;
  } finally {
    copy.close();
  }
});
