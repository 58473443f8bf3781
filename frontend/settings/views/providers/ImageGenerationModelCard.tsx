/*
 * Lets the user pick the model that generates images, out of those that the policy accepts from
 * the configured providers. The store holds the choice as a provider id and a model id. On each
 * render the policy turns that choice and the providers into the selection to show, and an effect
 * writes the selection back if it differs. When the policy finds nothing usable, a note takes the
 * place of the menu.
 */
import { useEffect, useMemo } from "react";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Select, type SelectOptionGroup } from "../../../shell/ui/Select.tsx";
import { imageGenerationModelPolicy } from "../../providers/imageGenerationModelPolicy.ts";
import { useSettingsStore } from "../../settingsStore.ts";

export function ImageGenerationModelCard() {
  const { t } = useI18n();
  const providers = useSettingsStore((state) => state.providers);
  const chosen = useSettingsStore((state) => state.imageGenerationModel);
  const setImageGenerationModel = useSettingsStore((state) => state.setImageGenerationModel);
  const candidates = useMemo(() => imageGenerationModelPolicy.candidates(providers), [providers]);
  // Either step may yield nothing, so the empty objects let both ids become undefined instead of
  // throwing.
  const { selection } = imageGenerationModelPolicy.choose(chosen, providers) ?? {};
  const { providerId, modelId } = selection ?? {};

  // Runs use the stored choice. So when the chosen model cannot be used, and this card shows another one, the shown
  // model is stored.
  useEffect(() => {
    // With nothing to show, the stored choice stays as it is.
    if (providerId === undefined || modelId === undefined) return;
    // Comparing the ids, not the objects, ends the cycle: once the store holds the shown pair, the
    // effect writes nothing more.
    if (providerId !== chosen?.providerId || modelId !== chosen.modelId)
      setImageGenerationModel(providerId, modelId);
  }, [providerId, modelId, chosen, setImageGenerationModel]);

  // Groups keep the order of the providers. One without a candidate is dropped, so no heading
  // stands above an empty group.
  const groups = providers
    .map(
      (provider): SelectOptionGroup => ({
        label: provider.name,
        options: candidates
          .filter((candidate) => candidate.provider.id === provider.id)
          .map(({ model }) => ({
            value: optionValue(provider.id, model.id),
            label: model.label || model.id,
          })),
      }),
    )
    .filter(({ options }) => options.length > 0);
  const texts = t.appShell.aiServices;
  return (
    <section className="rounded-card border border-border bg-card p-4">
      <h3 className="font-medium text-body leading-6">{texts.imageGenTitle}</h3>
      <p className="text-muted text-note">{texts.imageGenDesc}</p>
      {selection ? (
        <Select
          className="mt-3"
          portal
          value={optionValue(selection.providerId, selection.modelId)}
          onChange={(value) => {
            const [provider, model] = JSON.parse(value) as [string, string];
            setImageGenerationModel(provider, model);
          }}
          options={groups}
        />
      ) : (
        <p className="mt-3 text-list text-secondary">{texts.imageGenNoCapability}</p>
      )}
    </section>
  );
}

/**
 * Packs both ids into the single string that a menu option can carry. As JSON the pair stays
 * unambiguous whatever the ids contain: joined by a slash, "a/b" with "c" and "a" with "b/c" would
 * be the same. `onChange` unpacks it in this order.
 */
function optionValue(providerId: string, modelId: string): string {
  return JSON.stringify([providerId, modelId]);
}
