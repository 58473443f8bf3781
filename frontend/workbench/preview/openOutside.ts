/*
 * Hands a file to its default app or shows it in its folder. Callers do not wait and get no
 * result: a rejected call ends in the same failure message for both.
 */
import { openWithDefaultApp } from "../../messages/files/openFile.ts";
import { revealItemInDir } from "../../shell/desktopBridge/shell.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";

export function handleOpenWithDefaultApp(filePath: string): void {
  openWithDefaultApp(filePath).catch(tellFailure);
}

export function handleRevealInFolder(filePath: string): void {
  revealItemInDir(filePath).catch(tellFailure);
}

function tellFailure(error: unknown): void {
  showFailure(getI18n().chat.openFailed, error);
}
