/*
 * Reports a success as a toast and asks before something is overwritten. Both functions get their
 * store and texts without hooks, so that code outside components, such as `uploadFolder`, can call
 * them.
 */
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { skillTexts } from "../../shell/i18n/texts/skills.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";

export function showSuccess(title: string, message?: string): void {
  useToastStore.getState().addToast({ type: "success", title, message });
}

/**
 * Resolves with the user's answer; the caller does the overwriting.
 */
export function confirmOverwriting(name: string): Promise<boolean> {
  const texts = getTexts(skillTexts);
  return requestFrontendConfirmation({
    variant: "danger",
    title: format(texts.overwriteTitle, { name }),
    message: texts.overwriteQuestion,
    confirmText: texts.overwrite,
  });
}
