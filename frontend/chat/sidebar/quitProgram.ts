import { ASK_TO_QUIT } from "../../../shared/pages.ts";
import { flushWrites } from "../../conversations/storage/conversationStorage.ts";
import { frontendConfirmationService } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { hasUnfinishedWork } from "../unfinishedWork.ts";

let isAsking = false;

/** Asks first while that would end a task or lose something that the user has written. */
export async function quitProgram(): Promise<void> {
  if (!(await askToQuit())) await window.__TAVOAGENT_BACKEND__?.appExit();
}

/** False when there is nothing to ask. */
async function askToQuit(): Promise<boolean> {
  const { quit, quitQuestion, quitUnsavedQuestion, quitWebQuestion } = getI18n().common;
  const losesMessages = await flushWrites().then(
    () => false,
    () => true,
  );
  const losesWebWork = await window.__TAVOAGENT_BROWSER__?.holdsUnfinishedWork?.().catch(() => false);
  const losses = [
    hasUnfinishedWork() && quitQuestion,
    losesMessages && quitUnsavedQuestion,
    losesWebWork && quitWebQuestion,
  ].filter(Boolean);
  if (losses.length === 0) return false;
  if (isAsking) return true;
  isAsking = true;
  void frontendConfirmationService
    .confirm({ variant: "danger", title: quit, message: losses.join("\n"), confirmText: quit })
    .then((isConfirmed) => {
      isAsking = false;
      if (isConfirmed) void window.__TAVOAGENT_BACKEND__?.appExit();
    });
  return true;
}

// For the tray's menu.
Object.assign(globalThis, { [ASK_TO_QUIT]: askToQuit });
