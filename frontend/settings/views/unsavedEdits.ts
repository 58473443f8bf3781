import { useEffect } from "react";
import { frontendConfirmationService } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { getI18n } from "../../shell/i18n/language.ts";

const forms = new Set<string>();

/** For a form of the settings whose edits go when it leaves the screen. */
export function useUnsavedEdits(formId: string, hasEdits: boolean): void {
  useEffect(() => {
    if (!hasEdits) return;
    forms.add(formId);
    return () => void forms.delete(formId);
  }, [formId, hasEdits]);
}

/** Leaves at once, or asks first when the form, or without an id any form, has unsaved edits. */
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
