/*
 * Keeps the user's edits to a provider as a patch over the stored settings, and writes them to the
 * store only on saving. The fields show the stored provider with the patch laid over it, and each
 * input adds its own property to the patch. Fetched, added and removed models go into the patch as
 * well, so they too wait for a save. Testing saves first, while selecting a model and removing the
 * provider bypass the patch and act on the store directly.
 */
import { RefreshCw, Trash2 } from "lucide-react";
import { useState } from "react";
import type { ProviderConfig } from "../../../../shared/providers.ts";
import { classNames } from "../../../shell/classNames.ts";
import { frontendConfirmationService } from "../../../shell/confirmation/FrontendConfirmationService.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { Input } from "../../../shell/ui/Input.tsx";
import { changeProvider } from "../../providers/changeProvider.ts";
import { modelFromId } from "../../providers/providerCatalog.ts";
import { isCodexSubscriptionProvider } from "../../providers/providerSelection.ts";
import { refreshModels } from "../../providers/refreshModels.ts";
import { testProvider } from "../../providers/testProvider.ts";
import { useSettingsStore } from "../../settingsStore.ts";
import { useUnsavedEdits } from "../unsavedEdits.ts";
import { AddModelField } from "./AddModelField.tsx";
import { Field } from "./Field.tsx";
import { KeyField } from "./KeyField.tsx";
import { ModelChips } from "./ModelChips.tsx";
import { SubscriptionSignInBlock } from "./SubscriptionSignInBlock.tsx";
import { useSubscriptionSignIn } from "./useSubscriptionSignIn.ts";

interface ProviderEditorProps {
  id: string;
  provider: ProviderConfig;
  isActive: boolean;
}

/**
 * Edits a provider. Only the fields that the user has changed are kept and saved: a key that has not been read into
 * memory yet is empty here, and must not replace the stored one.
 */
export function ProviderEditor({ id, provider, isActive }: ProviderEditorProps) {
  const { t, format } = useI18n();
  const texts = t.settings.providerCard;
  // Read without subscribing, since only the store's functions are needed and not its changing
  // values.
  const { removeProvider, selectModel } = useSettingsStore.getState();
  // Only the model's id, which another provider may use as well. So it is passed to the chips only
  // if this provider is the active one.
  const activeModelId = useSettingsStore((state) => state.activeModel.modelId);
  // A property's presence marks it as edited, whatever its value. Typing a name and then restoring
  // the old one still counts as a change.
  const [changes, setChanges] = useState<Partial<ProviderConfig>>({});
  const [isRefreshing, setRefreshing] = useState(false);
  const [message, setMessage] = useState<{ isError: boolean; text: string } | null>(null);
  const isSubscription = isCodexSubscriptionProvider(provider);
  // React needs hooks to run in the same order on every render, so this is called for providers
  // with a key too, and the argument says whether it applies.
  const signIn = useSubscriptionSignIn(isSubscription);

  // Names the empty form near the end, which the inputs refer to by their `form` attribute. They
  // cannot be inside it, because the field for adding a model is a form and forms cannot be
  // nested.
  const formId = `${id}-form`;
  // The patch comes last and so wins. A key that the user has emptied is in the patch as an empty
  // text and also replaces the stored one.
  const edited = { ...provider, ...changes };
  const isChanged = Object.keys(changes).length > 0;
  // Registered under the same id that the card passes to `leaveForms`.
  useUnsavedEdits(id, isChanged);
  // Merges into the latest patch, not the one from the render that made this function. `refresh`
  // calls it after waiting, and a name typed in the meantime is thereby kept.
  const change = (patch: Partial<ProviderConfig>) => setChanges((current) => ({ ...current, ...patch }));

  const save = () => {
    // The test button calls this without edits too. Going on would reset the status to unchecked
    // for nothing.
    if (!isChanged) return;
    // The last test was made with the old settings, so its result no longer counts.
    changeProvider(provider.id, { ...changes, status: "unchecked" });
    // With the patch empty, the fields show the stored provider again, and the buttons for
    // discarding and saving disappear.
    setChanges({});
  };
  const remove = async () => {
    // The title uses the stored name, by which the user knows the card, and not one that is still
    // being typed.
    const isConfirmed = await frontendConfirmationService.confirm({
      variant: "danger",
      title: format(texts.removeTitle, { name: provider.name }),
      message: texts.removeMessage,
      confirmText: t.common.delete,
    });
    if (isConfirmed) removeProvider(provider.id);
  };
  const refresh = async () => {
    setMessage(null);
    setRefreshing(true);
    // Uses the edited settings, so a new address or key can be tried before it is saved.
    const result = await refreshModels(edited, signIn.isAuthenticated);
    setRefreshing(false);
    // The new list is only an edit. Until it is saved or discarded, the chips cannot select a
    // model, as the store might not have it yet. A failure leaves the list alone.
    if (result.success) change({ models: result.models });
    setMessage({
      isError: !result.success,
      text: result.success
        ? format(t.settings.fetchModelsSuccess, { count: result.fetchedCount })
        : result.error,
    });
  };

  return (
    <div id={id} className="space-y-4 border-border border-t px-4 pt-3 pb-4">
      <div className="grid grid-cols-2 gap-4">
        <Field
          label={texts.name}
          htmlFor={`${id}-name`}
          className={classNames(isSubscription && "col-span-2")}
        >
          <Input
            id={`${id}-name`}
            form={formId}
            value={edited.name}
            onChange={(event) => change({ name: event.target.value })}
          />
        </Field>
        {!isSubscription && (
          <Field label={texts.baseUrl} htmlFor={`${id}-url`}>
            <Input
              id={`${id}-url`}
              form={formId}
              spellCheck={false}
              value={edited.baseUrl}
              onChange={(event) => change({ baseUrl: event.target.value })}
            />
          </Field>
        )}
      </div>
      {isSubscription ? (
        <SubscriptionSignInBlock signIn={signIn} />
      ) : (
        <Field label={texts.apiKey} htmlFor={`${id}-key`}>
          <KeyField
            id={`${id}-key`}
            form={formId}
            isOptional={provider.source === "custom"}
            value={edited.apiKey}
            onChange={(apiKey) => change({ apiKey })}
          />
        </Field>
      )}
      <Field
        label={texts.modelList}
        htmlFor={`${id}-model`}
        aside={
          <Button
            variant="ghost"
            size="sm"
            disabled={isRefreshing || (!isSubscription && !edited.baseUrl.trim())}
            onClick={() => void refresh()}
          >
            <RefreshCw size={13} className={classNames(isRefreshing && "animate-spin")} />
            {texts.refreshModels}
          </Button>
        }
      >
        <div className="space-y-3">
          {message && (
            <p
              role="status"
              className={classNames("text-note", message.isError ? "text-danger" : "text-success")}
            >
              {message.text}
            </p>
          )}
          {edited.models.length > 0 && (
            <ModelChips
              models={edited.models}
              activeModelId={isActive ? activeModelId : undefined}
              onSelect={
                provider.enabled && !changes.models
                  ? (modelId) => selectModel(provider.id, modelId)
                  : undefined
              }
              onRemove={(modelId) =>
                change({ models: edited.models.filter((model) => model.id !== modelId) })
              }
            />
          )}
          <AddModelField
            id={`${id}-model`}
            onAdd={(modelId) => {
              // A known id is ignored, since ids have to be unique among the chips. `isCustom`
              // follows the spread so that it overrides any value from there.
              if (!edited.models.some((model) => model.id === modelId))
                change({ models: [...edited.models, { ...modelFromId(modelId), isCustom: true }] });
            }}
          />
        </div>
      </Field>
      {provider.status === "failed" && provider.statusMessage && !isChanged && (
        <p className="text-danger text-list">{provider.statusMessage}</p>
      )}
      <form
        id={formId}
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would reload the page and
          // lose the edits.
          event.preventDefault();
          save();
        }}
      />
      <footer className="flex flex-wrap items-center gap-2">
        <Button variant="ghost" className="-ml-2 text-danger hover:text-danger" onClick={() => void remove()}>
          <Trash2 size={15} />
          {texts.remove}
        </Button>
        <span className="flex-1" />
        {isChanged && (
          <Button variant="ghost" onClick={() => setChanges({})}>
            {texts.discard}
          </Button>
        )}
        <Button
          variant="outline"
          disabled={provider.status === "checking" || !edited.name.trim()}
          onClick={() => {
            // Must come first: `testProvider` is given only the id, so it cannot see edits that
            // are still in the patch.
            save();
            void testProvider(provider.id);
          }}
        >
          {isChanged ? texts.saveAndTest : texts.test}
        </Button>
        {isChanged && (
          <Button type="submit" form={formId} disabled={!edited.name.trim()}>
            {t.common.save}
          </Button>
        )}
      </footer>
    </div>
  );
}
