import { useEffect } from "react";
import { frontendConfirmationService } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { getI18n } from "../../shell/i18n/language.ts";

const forms = new Set<string>();

/** Registers a form whose unsaved edits would be lost when it closes, so that `leaveForms` asks first. */
export function useUnsavedEdits(formId: string, hasEdits: boolean): void {
  useEffect(() => {
    if (!hasEdits) return;
    forms.add(formId);
    return () => void forms.delete(formId);
  }, [formId, hasEdits]);
}

/**
 * Calls `leave`. If the form has unsaved edits, it first asks the user whether to discard them. Without `formId`, the
 * edits of any form count.
 */
export async function leaveForms(leave: () => void, formId?: string): Promise<void> {
  const hasEdits = formId === undefined ? forms.size > 0 : forms.has(formId);
  if (!hasEdits || (await confirmDiscarding())) leave();
}

function confirmDiscarding(): Promise<boolean> {
  const { discardTitle, discardQuestion, discard, keepEditing } = getI18n().common;
  return frontendConfirmationService.confirm({
    variant: "danger",
    title: discardTitle,
    message: discardQuestion,
    confirmText: discard,
    cancelText: keepEditing,
  });
}
