/*
 * Combines three sources of models into one selection, which lives in the draft as a list of ids.
 * The fetch button asks the controls for the provider's list, the checkboxes toggle single ids,
 * and the field at the bottom adds typed ones. All changes go through `controls`, so this
 * component keeps no state and simply renders the draft it is given.
 */
import { RefreshCw } from "lucide-react";
import { classNames } from "../../../shell/classNames.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import type { ProviderOption } from "../../providers/providerOptions.ts";
import { AddModelField } from "./AddModelField.tsx";
import { Field } from "./Field.tsx";
import { ModelSelectionList } from "./ModelSelectionList.tsx";
import type { ProviderDraftControls } from "./useProviderDraft.ts";

interface ModelChoiceProps {
  id: string;
  option: ProviderOption;
  controls: ProviderDraftControls;
  /**
   * Whether the provider can be reached yet. The caller decides, since a sign-in and an address
   * are different conditions.
   */
  canFetch: boolean;
}

/** The choice of a new provider's models: from the provider's own list, from our catalogue, or typed in. */
export function ModelChoice({ id, option, controls, canFetch }: ModelChoiceProps) {
  const { t, format } = useI18n();
  const texts = t.settings.addProvider;
  const { draft, change, toggleModel } = controls;
  const { fetchedModels, selectedModels, fetchStatus } = draft;
  const isFetching = fetchStatus === "fetching";
  // A fetched list replaces the catalogue's rather than adding to it. Until one arrives, or if it
  // is empty, the catalogue is offered; an option without a catalogue then offers nothing.
  const offered = fetchedModels.length > 0 ? fetchedModels : (option.catalog?.models ?? []);
  const offeredIds = offered.map(({ id }) => id);
  // This is also true for an empty offer, but the button that depends on it is hidden then.
  const isAllSelected = offeredIds.every((modelId) => selectedModels.includes(modelId));
  const toggleAll = () => {
    // Ids that are selected but not offered, such as typed ones, survive both directions. With a
    // and b offered and b and x selected, the first click gives a, b, x and the second leaves x.
    const others = selectedModels.filter((modelId) => !offeredIds.includes(modelId));
    change({ selectedModels: isAllSelected ? others : [...offeredIds, ...others] });
  };
  return (
    <Field
      label={t.settings.providerCard.modelList}
      htmlFor={id}
      aside={
        <Button variant="ghost" size="sm" disabled={!canFetch || isFetching} onClick={controls.fetchModels}>
          <RefreshCw size={13} className={classNames(isFetching && "animate-spin")} />
          {isFetching ? texts.fetchingModels : texts.fetchModels}
        </Button>
      }
    >
      <div className="space-y-2">
        {fetchStatus === "error" && (
          <p role="status" className="text-danger text-note">
            {draft.fetchError}
          </p>
        )}
        {(offered.length > 0 || selectedModels.length > 0) && (
          <>
            <ModelSelectionList
              key={`${option.id} ${fetchedModels.length}`}
              models={offered}
              selectedModels={selectedModels}
              onToggle={toggleModel}
              searchPlaceholder={texts.searchModels}
            />
            <div className="flex items-center justify-between text-muted text-note">
              {format(texts.selectedCount, { count: selectedModels.length })}
              {offered.length > 0 && (
                <Button variant="ghost" size="sm" onClick={toggleAll}>
                  {isAllSelected ? texts.deselectAll : texts.selectAll}
                </Button>
              )}
            </div>
          </>
        )}
        {!option.catalog && selectedModels.length === 0 && fetchStatus === "idle" && (
          <p className="text-muted text-note">{texts.modelsHint}</p>
        )}
        <AddModelField
          id={id}
          onAdd={(modelId) => {
            // `toggleModel` also serves the checkboxes, where it unticks a selected model. Typing
            // the id of a selected model must not take it out again.
            if (!selectedModels.includes(modelId)) toggleModel(modelId);
          }}
        />
      </div>
    </Field>
  );
}
