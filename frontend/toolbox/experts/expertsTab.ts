/*
 * Holds which expert dialog is open and carries out the uninstalling of an expert. The dialog
 * state is a store outside the components, so cards, menus and the dialogs themselves can change
 * it.
 */
import { create } from "zustand";
import { BuiltinAgentProtection } from "../../../shared/BuiltinAgentProtection.ts";
import type { ExpertPackage } from "../../../shared/experts.ts";
import { getSkillParentDir } from "../../../shared/skills/SkillMarkdownDocument.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { remove } from "../../shell/desktopBridge/fileSystem.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { expertTexts } from "../../shell/i18n/texts/experts.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { refreshDiscovery } from "../discovery/discoveryStore.ts";
import { showSuccess } from "../items/feedback.ts";

/**
 * Only the editor may lack an agent; it then creates a new expert.
 */
type ExpertDialog = { kind: "detail"; agent: ExpertPackage } | { kind: "editor"; agent?: ExpertPackage };

export const useExpertDialog = create<{ dialog?: ExpertDialog }>()(() => ({}));

/**
 * Called without an argument it closes the dialog, as the explicit undefined overwrites the old
 * value when the state is merged.
 */
export const showExpertDialog = (dialog?: ExpertDialog) => useExpertDialog.setState({ dialog });

export async function uninstallExpert({ name, filePath }: ExpertPackage): Promise<void> {
  const texts = getTexts(expertTexts);
  if (BuiltinAgentProtection.isBuiltin({ filePath })) {
    useToastStore.getState().addToast({ type: "warning", title: texts.builtinStays });
    return;
  }
  const confirmed = await requestFrontendConfirmation({
    variant: "danger",
    title: texts.uninstallTitle,
    message: format(texts.uninstallQuestion, { name }),
    confirmText: texts.uninstallConfirm,
  });
  if (!confirmed || !filePath) return;
  try {
    // The whole folder around the file goes, not just the file. Discovery is refreshed even if
    // removing fails, since part of the folder may be gone by then. Success is reported only after
    // both steps, and a failure of either ends in the catch.
    await remove(getSkillParentDir(filePath), { recursive: true }).finally(refreshDiscovery);
    showSuccess(texts.uninstalled, name);
  } catch (error) {
    showFailure(texts.uninstallFailed, error);
  }
}
