import { ArrowRight, ExternalLink, KeyRound } from "lucide-react";
import { enterpriseUsageProblem } from "../../settings/providers/providerSelection.ts";
import { hasUnreadableKey } from "../../settings/providers/secretStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { classNames } from "../../shell/classNames.ts";
import { openUrl } from "../../shell/desktopBridge/shell.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { serviceAddress } from "../../shell/services.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { useConversationModel, useKeyIsKnown } from "./useConversationModel.ts";

interface ModelSetupNoticeProps {
  conversationId: string | null;
  /** Goes up with each message that could not be sent because no model is usable. The notice then pulses once more. */
  attentionId: number;
}

/** A notice at the top of the composer that says why the agent cannot run, with a button to the settings. */
export function ModelSetupNotice({ conversationId, attentionId }: ModelSetupNoticeProps) {
  const { t } = useI18n();
  const { provider, isUsable } = useConversationModel(conversationId);
  const isKeyUnreadable = useSettingsStore(
    (settings) =>
      settings.secretStoreError !== null || (provider !== undefined && hasUnreadableKey(settings, provider)),
  );
  const keyIsKnown = useKeyIsKnown(provider?.id);
  if (isUsable || (provider && !keyIsKnown)) return null;
  const { setupRequired, setupRequiredDesc, setupButton, setupGuide } = t.chat;
  const { enterpriseHint, unreachable, unreachableHint, manageModelService } = t.chatExtras.modelSetup;
  const guide = serviceAddress("site", "/help/api-key/");
  const usageProblem = provider?.isEnterprise && enterpriseUsageProblem(provider.enterpriseUsage);
  const [title, hint, action] = usageProblem
    ? [usageProblem, enterpriseHint, manageModelService]
    : // The hosted provider gets its key at each start from the account service, which could not be reached.
      provider?.isEnterprise
      ? [unreachable, unreachableHint, manageModelService]
      : provider && isKeyUnreadable
        ? [t.settings.keyUnreadableTitle, t.settings.keyUnreadableHint, setupButton]
        : [setupRequired, setupRequiredDesc, setupButton];
  return (
    <div
      key={attentionId}
      role="status"
      className={classNames(
        "flex items-center gap-2.5 rounded-t-[inherit] border-border border-b bg-sunken py-1.5 pr-1.5 pl-3.5 text-list",
        attentionId > 0 && "attention-pulse",
      )}
    >
      <KeyRound size={15} className="shrink-0 text-accent" />
      <p className="min-w-0 flex-1 truncate">
        <span className="font-medium">{title}</span>
        <span className="ml-2 text-muted @max-[530px]:hidden">{hint}</span>
      </p>
      <Button
        variant="ghost"
        size="sm"
        className="text-accent hover:text-accent"
        onClick={() => useSettingsStore.getState().openSystemSettings("ai-services")}
      >
        {action}
        <ArrowRight size={13} />
      </Button>
      {guide && (
        <IconButton label={setupGuide} size="icon-xs" onClick={() => void openUrl(guide).catch(() => {})}>
          <ExternalLink size={14} />
        </IconButton>
      )}
    </div>
  );
}
