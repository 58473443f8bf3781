import { frontendConfirmationService } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { hasUnfinishedWork } from "../unfinishedWork.ts";

/** Asks first while that would end a task or lose something that the user has written. */
export async function quitProgram(): Promise<void> {
  const { quit, quitQuestion } = getI18n().common;
  const question = { variant: "danger", title: quit, message: quitQuestion, confirmText: quit } as const;
  if (hasUnfinishedWork() && !(await frontendConfirmationService.confirm(question))) return;
  await window.__TAVOAGENT_BACKEND__?.appExit();
}
