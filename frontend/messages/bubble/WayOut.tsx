import type { ReactNode } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { getProviderGuides } from "../../settings/providers/providerOptions.ts";
import { getConversationActiveModelAndProvider } from "../../settings/providers/providerSelection.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { useChatScope } from "../chatScope.ts";
import { openWebAddress } from "../drawn/openWebAddress.ts";

/** A button that leads to where the user can fix a failure of the model service: the settings or the vendor's site. */
export function WayOut({ code }: { code: string | undefined }) {
  const { settingsExtras, chatExtras, common } = useI18n().t;
  const { conversationId = "" } = useChatScope();
  const openSettings = () => useSettingsStore.getState().openSystemSettings("ai-services");
  const button = (label: ReactNode, onClick: () => void) => (
    <Button variant="outline" size="sm" className="shrink-0" onClick={onClick}>
      {label}
    </Button>
  );
  if (code === "models.signInNeeded") return button(settingsExtras.aiServices.codexLogin, openSettings);
  if (code === "models.invalidKey" || code === "models.hostedBalanceUsedUp")
    return button(chatExtras.modelSetup.manageModelService, openSettings);
  if (code !== "models.insufficientBalance") return null;
  const openProvider = () => {
    const { activeModel } = useChatStore.getState().conversations[conversationId] ?? {};
    const runnable = getConversationActiveModelAndProvider(useSettingsStore.getState(), activeModel);
    const site = getProviderGuides()[runnable?.provider.id ?? ""]?.url;
    if (site) openWebAddress(site);
    else openSettings();
  };
  return button(common.providerSite, openProvider);
}
