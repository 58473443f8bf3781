/*
 * Draws one chip per model, each with two buttons: one selects the model, the other removes it.
 * Nothing is changed here; both clicks only report the model's id to the parent, which passes in a
 * new list or active id. The fold is the only state of its own.
 */
import { Check, X } from "lucide-react";
import { useState } from "react";
import type { ProviderModel } from "../../../../shared/providers.ts";
import { classNames } from "../../../shell/classNames.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";

/**
 * The number of chips shown while folded. With 15 models, 12 appear and the button reads "+3";
 * with exactly 12 there is no button.
 */
const FOLDED_COUNT = 12;

interface ModelChipsProps {
  /**
   * Ids must be unique, as they serve as React keys and decide which chip is active.
   */
  models: ProviderModel[];
  /** The model that new conversations use, if it is one of these. */
  activeModelId: string | undefined;
  /** Absent while the user cannot choose a model, for instance because the provider is switched off. */
  onSelect?: (modelId: string) => void;
  /**
   * Called at once, without a confirmation. Unlike selecting, removing stays possible when
   * `onSelect` is absent.
   */
  onRemove: (modelId: string) => void;
}

/** Shows a provider's models as buttons. A click makes the model the default for new conversations. */
export function ModelChips({ models, activeModelId, onSelect, onRemove }: ModelChipsProps) {
  const { t, format } = useI18n();
  const [isFolded, setFolded] = useState(true);
  // The cut goes by position alone, so an active model beyond the twelfth is out of sight until
  // the list is unfolded.
  const shown = isFolded ? models.slice(0, FOLDED_COUNT) : models;
  const texts = t.settingsExtras.aiServices;
  return (
    <div className="flex flex-wrap gap-1.5">
      {shown.map(({ id, label }) => {
        // An empty label falls back to the id too, which `??` would not do.
        const name = label || id;
        const isActive = id === activeModelId;
        return (
          <span
            key={id}
            className={classNames(
              "inline-flex h-7 max-w-full items-center rounded-row border text-note",
              isActive ? "border-accent bg-accent-soft text-accent" : "border-border bg-surface",
            )}
          >
            <button
              type="button"
              aria-pressed={isActive}
              disabled={!onSelect}
              title={
                isActive
                  ? t.settings.providerCard.currentModel
                  : format(t.settings.providerCard.useModel, { name: id })
              }
              className="flex h-full min-w-0 items-center gap-1 rounded-row pl-2.5 enabled:hover:text-accent"
              onClick={() => onSelect?.(id)}
            >
              {isActive && <Check size={13} className="shrink-0" />}
              <span className="truncate">{name}</span>
            </button>
            <button
              type="button"
              aria-label={format(texts.removeModel, { name })}
              className="grid h-full w-6 shrink-0 place-items-center rounded-row text-muted hover:text-danger"
              onClick={() => onRemove(id)}
            >
              <X size={12} />
            </button>
          </span>
        );
      })}
      {models.length > FOLDED_COUNT && (
        <Button variant="ghost" size="sm" onClick={() => setFolded(!isFolded)}>
          {isFolded ? `+${models.length - FOLDED_COUNT} ${texts.expandAll}` : texts.collapse}
        </Button>
      )}
    </div>
  );
}
