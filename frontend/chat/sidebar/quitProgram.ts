import { baseName } from "../../../shared/fileNames.ts";
import { ASK_TO_QUIT } from "../../../shared/pages.ts";
import { flushWrites } from "../../conversations/storage/conversationStorage.ts";
import { runSources } from "../../run/runSources.ts";
import { frontendConfirmationService } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { hasUnfinishedWork } from "../unfinishedWork.ts";

let isAsking = false;

/** A restart ends the program as well, in a way of its own and under its own name. */
interface WayOut {
  name: string;
  leave: () => unknown;
}

const quitting = (): WayOut => ({
  name: getI18n().common.quit,
  leave: () => window.__TAVOAGENT_BACKEND__?.appExit(),
});

/** Asks first while that would end a task or lose something that the user has written. */
export async function quitProgram(way = quitting()): Promise<void> {
  if (!(await askToQuit(way))) await way.leave();
}

/** False when there is nothing to ask. */
async function askToQuit({ name, leave } = quitting()): Promise<boolean> {
  const { quitQuestion, quitUnsavedQuestion, quitWebQuestion, quitFilesQuestion } = getI18n().common;
  const losesMessages = await flushWrites().then(
    () => false,
    () => true,
  );
  const losesWebWork = await window.__TAVOAGENT_BROWSER__?.holdsUnfinishedWork?.().catch(() => false);
  const names = runSources().unsavedFiles().map(baseName).join(", ");
  const losses = [
    hasUnfinishedWork() && quitQuestion,
    losesMessages && quitUnsavedQuestion,
    losesWebWork && quitWebQuestion,
    names && format(quitFilesQuestion, { names }),
  ].filter(Boolean);
  if (losses.length === 0) return false;
  if (isAsking) return true;
  isAsking = true;
  void frontendConfirmationService
    .confirm({ variant: "danger", title: name, message: losses.join("\n"), confirmText: name })
    .then((isConfirmed) => {
      isAsking = false;
      if (isConfirmed) void leave();
    });
  return true;
}

// For the tray's menu.
Object.assign(globalThis, { [ASK_TO_QUIT]: () => askToQuit() });
