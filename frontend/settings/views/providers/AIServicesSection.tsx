/*
 * Draws the page for model providers: the list of their cards or an empty state, the card for
 * picture generation, and the ways to add a provider or clear the keys. It follows the settings
 * store, and `loadAllKeys` has the missing keys brought into that store once the page is mounted.
 * A key that is not blank makes its provider visible and brings up the button for clearing, so the
 * page can grow while keys arrive.
 */
import { ChevronDown, KeyRound, Plus, Server, TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { HOSTED_PROVIDER_ID, type ProviderConfig } from "../../../../shared/providers.ts";
import { frontendConfirmationService } from "../../../shell/confirmation/FrontendConfirmationService.ts";
import { Place } from "../../../shell/features/Place.tsx";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { EmptyState } from "../../../shell/ui/EmptyState.tsx";
import { useOpenRouterModelCatalogStore } from "../../providers/openRouterModelCatalog.ts";
import { useSettingsStore } from "../../settingsStore.ts";
import { InlineNotice } from "../InlineNotice.tsx";
import { SettingsSectionHeader } from "../SettingsSectionHeader.tsx";
import { AddProviderModal } from "./AddProviderModal.tsx";
import { ImageGenerationModelCard } from "./ImageGenerationModelCard.tsx";
import { ProviderCard } from "./ProviderCard.tsx";

/**
 * The list folds only when it is longer than this. With 5 visible providers, 3 are shown and the
 * button offers 2 more; with exactly 3 there is no button.
 */
const FOLDED_COUNT = 3;

export default function AIServicesSection() {
  const { t, format } = useI18n();
  const providers = useSettingsStore((state) => state.providers);
  const secretStoreError = useSettingsStore((state) => state.secretStoreError);
  const catalogUpdatedAt = useOpenRouterModelCatalogStore((state) => state.updatedAt);
  const [isAdding, setAdding] = useState(false);
  // The empty dependency list runs this once per mount. React takes a function returned by an
  // effect as its clean-up, so `loadAllKeys` must go on returning nothing.
  useEffect(loadAllKeys, []);

  // This counts over all providers, also the hosted one that `visibleProviders` leaves out. The
  // number can therefore be higher than that of the enabled cards in the list.
  const enabledCount = providers.filter(({ enabled }) => enabled).length;
  const visible = visibleProviders(providers);
  const addButton = (variant: "outline" | "default") => (
    <Button variant={variant} onClick={() => setAdding(true)}>
      <Plus size={15} />
      {t.settings.addService}
    </Button>
  );
  return (
    <div className="space-y-6">
      <SettingsSectionHeader
        title={t.settings.aiServices}
        description={enabledCount > 0 ? format(t.settings.enabledCount, { count: enabledCount }) : undefined}
        action={addButton("outline")}
      />
      {secretStoreError && (
        <InlineNotice tone="danger" icon={<TriangleAlert size={15} />}>
          {format(t.settings.secretStoreUnreadable, { error: secretStoreError })}{" "}
          <button type="button" className="font-medium underline" onClick={loadAllKeys}>
            {t.common.retry}
          </button>
        </InlineNotice>
      )}
      <Place name="modelServiceCards" />
      {visible.length > 0 ? (
        <ProviderList providers={visible} />
      ) : (
        <EmptyState
          className="rounded-card border border-border-strong border-dashed"
          icon={<Server size={24} />}
          title={t.settings.noProvidersGuide}
          hint={t.settings.noProvidersGuideHint}
          action={addButton("default")}
        />
      )}
      {/* A new `key` mounts the card again: an updated catalogue may know other models that make pictures. */}
      <ImageGenerationModelCard key={catalogUpdatedAt} />
      {providers.some(({ apiKey }) => apiKey.trim()) && <ClearKeys />}
      <AddProviderModal open={isAdding} onClose={() => setAdding(false)} />
    </div>
  );
}

/** This page shows the keys of all providers. After a start only that of the provider in use is in memory. */
function loadAllKeys(): void {
  // The providers are read at the time of the call, so a retry includes those added since the page
  // was mounted. The loads are started one after another without waiting, and one slow key doesn't
  // hold up the rest.
  const { providers, hydrateProviderSecret } = useSettingsStore.getState();
  for (const { id } of providers) void hydrateProviderSecret(id);
}

/**
 * Leaves out the hosted provider, and those that are disabled, not added by the user and without a
 * key. Enabled ones come first, then the lower `sortOrder`: a disabled provider with 1 and enabled
 * ones with 5 and 2 end up as 2, 5, 1. As `filter` returns a new array, sorting in place doesn't
 * touch the order in the store.
 */
function visibleProviders(providers: ProviderConfig[]): ProviderConfig[] {
  return providers
    .filter(
      ({ id, userAdded, enabled, apiKey }) =>
        id !== HOSTED_PROVIDER_ID && (userAdded || enabled || apiKey.trim() !== ""),
    )
    .sort((one, other) => Number(other.enabled) - Number(one.enabled) || one.sortOrder - other.sortOrder);
}

function ProviderList({ providers }: { providers: ProviderConfig[] }) {
  const { t, format } = useI18n();
  // The active model can belong to a provider that is switched off, so a card is marked as active
  // only if its provider is enabled too.
  const activeProviderId = useSettingsStore((state) => state.activeModel.providerId);
  // The list starts folded at each mount. It is cut after sorting, so enabled providers get the
  // first places, but a fourth enabled one is folded away as well.
  const [isFolded, setFolded] = useState(true);
  const shown = isFolded ? providers.slice(0, FOLDED_COUNT) : providers;
  const texts = t.settingsExtras.aiServices;
  return (
    <section>
      <h3 className="mb-2 text-list text-muted">{texts.manualProviders}</h3>
      <ul className="space-y-2">
        {shown.map((provider) => (
          <ProviderCard
            key={provider.id}
            provider={provider}
            isActive={provider.enabled && provider.id === activeProviderId}
          />
        ))}
      </ul>
      {providers.length > FOLDED_COUNT && (
        <Button variant="ghost" size="sm" className="mt-2 w-full" onClick={() => setFolded(!isFolded)}>
          <ChevronDown size={14} className={isFolded ? undefined : "rotate-180"} />
          {isFolded ? format(texts.expandMore, { count: providers.length - FOLDED_COUNT }) : texts.collapse}
        </Button>
      )}
    </section>
  );
}

function ClearKeys() {
  const { t } = useI18n();
  const clear = async () => {
    // Clearing covers every stored key at once, so it waits for the user's consent. The button is
    // drawn only while some provider has a key in memory, and disappears with the last of them.
    const isConfirmed = await frontendConfirmationService.confirm({
      variant: "danger",
      title: t.settings.clearAllKeys,
      message: t.settings.clearAllKeysConfirm,
    });
    if (isConfirmed) await useSettingsStore.getState().clearAllStoredKeys();
  };
  return (
    <Button variant="ghost" className="-ml-2 px-2 text-danger hover:text-danger" onClick={() => void clear()}>
      <KeyRound size={15} />
      {t.settings.clearAllKeys}
    </Button>
  );
}
