import { resolveModelCapabilityProfile } from "../../../runtime/models/capabilities/capabilityProfile.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import type { RunnableModel } from "../../settings/providers/providerSelection.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";

/**
 * Warns the user when the chosen model cannot read pictures: it gets the message without them, and may answer as if
 * there had been none.
 */
export function tellOfUnseenImages(
  content: ChatMessage["content"],
  { provider, modelId }: RunnableModel,
): void {
  if (typeof content === "string" || !content.some(({ type }) => type === "image")) return;
  const model = provider.models.find(({ id }) => id === modelId);
  if (resolveModelCapabilityProfile(modelId, { provider, model }).visionInput) return;
  const { imagesUnseenTitle, imagesUnseen } = getI18n().runtime.run;
  useToastStore.getState().addToast({
    type: "warning",
    title: format(imagesUnseenTitle, { model: model?.label || modelId }),
    message: imagesUnseen,
    duration: 10_000,
  });
}
