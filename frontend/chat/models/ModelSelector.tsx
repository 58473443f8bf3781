/*
 * Lists the models of the enabled providers, narrowed by a search, and stores the one that is
 * chosen. Where a choice goes depends on `conversationId`: to that conversation in the chat store,
 * or, when it is null, to the settings as the default. Choosing a row also closes the list,
 * whereas setting a default from a row leaves it open.
 */
import { Settings2 } from "lucide-react";
import { useState } from "react";
import type { ActiveModelSelection, ProviderConfig, ProviderModel } from "../../../shared/providers.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { menuEntry, menuLabel } from "../../shell/ui/menuLooks.ts";
import { ModelRow } from "./ModelRow.tsx";
import { isDedicatedImageGenerationModel } from "./modelCapabilities.ts";

interface ModelSelectorProps {
  /** Null: the choice is for new conversations. */
  conversationId: string | null;
  /** The model that the conversation uses now. */
  active: ActiveModelSelection | null;
  onClose: () => void;
}

/** Every model that can hold a conversation, by provider. */
export function ModelSelector({ conversationId, active, onClose }: ModelSelectorProps) {
  const { t } = useI18n();
  const texts = t.chatExtras.models;
  const providers = useSettingsStore((settings) => settings.providers);
  // Despite its name, `activeModel` is what marks the default row here; the row in use is marked
  // by the `active` prop.
  const defaultModel = useSettingsStore((settings) => settings.activeModel);
  const [search, setSearch] = useState("");
  // Providers without a match are dropped whole, so no heading stands without rows, and an empty
  // `groups` is enough to tell that there is nothing to show.
  const groups = providers
    .filter(({ enabled }) => enabled)
    .map((provider) => ({ provider, models: findModels(provider, search) }))
    .filter(({ models }) => models.length > 0);

  const select = (selection: ActiveModelSelection) => {
    const { selectModel, rememberRecentModel } = useSettingsStore.getState();
    // With a conversation, `selectModel` is not called, so choosing a model for one chat does not
    // set the default through this path.
    if (conversationId) {
      useChatStore.getState().setConversationModel(conversationId, selection);
      rememberRecentModel(selection);
    } else {
      selectModel(selection.providerId, selection.modelId);
    }
    onClose();
  };

  return (
    <>
      <input
        type="search"
        aria-label={texts.search}
        placeholder={texts.search}
        value={search}
        onChange={(event) => setSearch(event.target.value)}
        className="h-9 w-full border-border border-b bg-transparent px-3 text-list outline-none placeholder:text-muted"
      />
      <div className="overlay-scroll max-h-[min(20rem,45vh)] p-1">
        {groups.map(({ provider, models }) => (
          <section key={provider.id} aria-label={provider.name}>
            <h3 className={menuLabel}>{provider.name}</h3>
            <ul>
              {models.map((model) => {
                // Model ids are compared together with the provider's id, since two providers may
                // offer a model under the same id.
                const selection = { providerId: provider.id, modelId: model.id };
                return (
                  <ModelRow
                    key={model.id}
                    model={model}
                    provider={provider}
                    isActive={isSame(selection, active)}
                    isDefault={isSame(selection, defaultModel)}
                    onSelect={() => select(selection)}
                    onSetDefault={() => useSettingsStore.getState().selectModel(provider.id, model.id)}
                    defaultLabel={texts.default}
                    setDefaultLabel={texts.setDefault}
                  />
                );
              })}
            </ul>
          </section>
        ))}
        {groups.length === 0 && (
          <p className="px-3 py-6 text-center text-list text-muted">
            {search ? texts.noMatch : texts.noModels}
          </p>
        )}
      </div>
      <div className="border-border border-t p-1">
        <button
          type="button"
          className={menuEntry}
          onClick={() => {
            onClose();
            useSettingsStore.getState().openSystemSettings("ai-services");
          }}
        >
          <Settings2 size={14} className="text-muted" />
          {texts.manage}
        </button>
      </div>
    </>
  );
}

/**
 * Each word of the search has to occur somewhere in the id, label or provider name, in any order.
 * Typing a provider's name therefore lists its models. Models that only make images are left out
 * whatever the search is.
 */
function findModels(provider: ProviderConfig, search: string): ProviderModel[] {
  // An empty search splits into one empty string, which every name includes, so all models match.
  // Blanks at either end add such empty words too and do no harm.
  const words = search.toLowerCase().split(/\s+/);
  return provider.models.filter(({ id, label }) => {
    const names = `${id} ${label} ${provider.name}`.toLowerCase();
    return words.every((word) => names.includes(word)) && !isDedicatedImageGenerationModel(provider, id);
  });
}

/**
 * With null for `other`, the first comparison is between a string and undefined and fails, so
 * `other.modelId` is read only when `other` exists.
 */
function isSame(one: ActiveModelSelection, other: ActiveModelSelection | null): boolean {
  return one.providerId === other?.providerId && one.modelId === other.modelId;
}
