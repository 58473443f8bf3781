/*
 * Shows a configured provider as a card that folds open into its editor. The header displays the
 * stored settings and its switch changes them at once, whereas edits in the open editor reach the
 * card only when they are saved. A problem with the key is shown outside the editor, so that a
 * closed card reveals it too.
 */
import { TriangleAlert } from "lucide-react";
import { useId, useState } from "react";
import { resolveOpenAIBaseUrl } from "../../../../runtime/models/catalogue/builtinProviders.ts";
import type { ProviderConfig } from "../../../../shared/providers.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Badge } from "../../../shell/ui/Badge.tsx";
import { changeProvider } from "../../providers/changeProvider.ts";
import { hasUnreadableKey } from "../../providers/secretStore.ts";
import { useSettingsStore } from "../../settingsStore.ts";
import { FoldingCard } from "../FoldingCard.tsx";
import { InlineNotice } from "../InlineNotice.tsx";
import { leaveForms } from "../unsavedEdits.ts";
import { ProviderEditor } from "./ProviderEditor.tsx";
import { ProviderMark } from "./ProviderMark.tsx";
import { StatusBadge } from "./StatusBadge.tsx";

interface ProviderCardProps {
  provider: ProviderConfig;
  /** Whether new conversations use one of this provider's models. */
  isActive: boolean;
}

export function ProviderCard({ provider, isActive }: ProviderCardProps) {
  const { t, format } = useI18n();
  // The editor is mounted only while this is true, so closing the card drops whatever it held
  // unsaved.
  const [isOpen, setOpen] = useState(false);
  // One id links three parts: the editor registers its unsaved edits under it, `leaveForms` is
  // given it before the card folds or unfolds, and `FoldingCard` gets it as well. They must stay
  // the same.
  const editorId = useId();
  const { id, name, enabled, models, baseUrl } = provider;
  const texts = t.settings.providerCard;
  const modelCount = models.length > 0 ? format(texts.models, { count: models.length }) : texts.noModels;
  // `URL.parse` returns null for an address it cannot read, instead of throwing, and the address
  // is then shown as it was entered. `host` includes a port that is not the default, which tells
  // servers on one computer apart. Empty parts are filtered out before joining.
  const details = [URL.parse(resolveOpenAIBaseUrl(baseUrl))?.host ?? baseUrl, modelCount];
  return (
    <FoldingCard
      name={name}
      mark={<ProviderMark name={name} baseUrl={baseUrl} />}
      badge={isActive && <Badge tone="accent">{texts.current}</Badge>}
      details={
        <>
          <span className="truncate">{details.filter(Boolean).join(" · ")}</span>
          <span aria-hidden>·</span>
          <span className="z-2 flex min-w-0">
            <StatusBadge provider={provider} />
          </span>
        </>
      }
      labels={texts}
      enabled={enabled}
      onSwitch={() => changeProvider(id, { enabled: !enabled })}
      isOpen={isOpen}
      onPress={() => void leaveForms(() => setOpen(!isOpen), editorId)}
      editorId={editorId}
    >
      <KeyProblem provider={provider} />
      {isOpen && <ProviderEditor id={editorId} provider={provider} isActive={isActive} />}
    </FoldingCard>
  );
}

/** What is wrong with the provider's stored key, whether the card is open or not. */
function KeyProblem({ provider }: { provider: ProviderConfig }) {
  const { t } = useI18n();
  const isUnsaved = useSettingsStore((state) => state.unsavedKeyProviders.includes(provider.id));
  const isUndecryptable = useSettingsStore((state) => hasUnreadableKey(state, provider));
  // Both can be true at once; the unsaved key then wins, with the stronger tone.
  if (!isUnsaved && !isUndecryptable) return null;
  return (
    <div className="px-4 pb-3">
      <InlineNotice tone={isUnsaved ? "danger" : "warning"} icon={<TriangleAlert size={15} />}>
        {isUnsaved ? t.settings.keyUnsaved : t.settings.keyUndecryptable}
      </InlineNotice>
    </div>
  );
}
