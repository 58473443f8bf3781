import { ChevronDown, TriangleAlert } from "lucide-react";
import { useId, useState } from "react";
import { resolveOpenAIBaseUrl } from "../../../../runtime/models/catalogue/builtinProviders.ts";
import type { ProviderConfig } from "../../../../shared/providers.ts";
import { classNames } from "../../../shell/classNames.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Badge } from "../../../shell/ui/Badge.tsx";
import { Toggle } from "../../../shell/ui/Toggle.tsx";
import { changeProvider } from "../../providers/changeProvider.ts";
import { hasUnreadableKey } from "../../providers/secretStore.ts";
import { useSettingsStore } from "../../settingsStore.ts";
import { InlineNotice } from "../InlineNotice.tsx";
import { leaveForms } from "../unsavedEdits.ts";
import { ProviderEditor } from "./ProviderEditor.tsx";
import { ProviderMark } from "./ProviderMark.tsx";
import { StatusBadge } from "./StatusBadge.tsx";

interface ProviderCardProps {
  provider: ProviderConfig;
  /** New conversations use one of its models. */
  isActive: boolean;
}

export function ProviderCard({ provider, isActive }: ProviderCardProps) {
  const { t, format } = useI18n();
  const [isOpen, setOpen] = useState(false);
  const editorId = useId();
  const { id, name, enabled, models, baseUrl } = provider;
  const texts = t.settings.providerCard;
  const modelCount = models.length > 0 ? format(texts.models, { count: models.length }) : texts.noModels;
  const details = [URL.parse(resolveOpenAIBaseUrl(baseUrl))?.host ?? baseUrl, modelCount];
  return (
    <li className="rounded-card border border-border bg-card">
      <div className="flex items-center gap-3 pr-4">
        <div className="relative flex min-w-0 flex-1 items-center gap-3 py-3 pl-4">
          <button
            type="button"
            aria-expanded={isOpen}
            aria-controls={editorId}
            aria-label={format(texts.edit, { name })}
            className="absolute inset-0 z-1 rounded-card"
            onClick={() => void leaveForms(() => setOpen(!isOpen), editorId)}
          />
          <ProviderMark name={name} baseUrl={baseUrl} />
          <span className={classNames("min-w-0 flex-1", !enabled && "opacity-60")}>
            <span className="flex items-center gap-2">
              <span className="truncate font-medium text-body leading-6">{name}</span>
              {isActive && <Badge tone="accent">{texts.current}</Badge>}
            </span>
            <span className="flex items-center gap-1.5 text-muted text-note">
              <span className="truncate">{details.filter(Boolean).join(" · ")}</span>
              <span aria-hidden>·</span>
              <span className="z-2 flex min-w-0">
                <StatusBadge provider={provider} />
              </span>
            </span>
          </span>
          <ChevronDown
            size={16}
            className={classNames(
              "shrink-0 text-muted transition-transform duration-180",
              isOpen && "rotate-180",
            )}
          />
        </div>
        <Toggle
          size="md"
          checked={enabled}
          aria-label={format(texts.enable, { name })}
          onChange={() => changeProvider(id, { enabled: !enabled })}
        />
      </div>
      <KeyProblem provider={provider} />
      {isOpen && <ProviderEditor id={editorId} provider={provider} isActive={isActive} />}
    </li>
  );
}

/** What is wrong with the provider's stored key, whether the card is open or not. */
function KeyProblem({ provider }: { provider: ProviderConfig }) {
  const { t } = useI18n();
  const isUnsaved = useSettingsStore((state) => state.unsavedKeyProviders.includes(provider.id));
  const isUndecryptable = useSettingsStore((state) => hasUnreadableKey(state, provider));
  if (!isUnsaved && !isUndecryptable) return null;
  return (
    <div className="px-4 pb-3">
      <InlineNotice tone={isUnsaved ? "danger" : "warning"} icon={<TriangleAlert size={15} />}>
        {isUnsaved ? t.settings.keyUnsaved : t.settings.keyUndecryptable}
      </InlineNotice>
    </div>
  );
}
