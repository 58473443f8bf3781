/*
 * Renders a provider's models as a short row of badges that is also the trigger of a tooltip with
 * the full list. Both lists are built from the same `ModelBadge`, which is narrower in the row.
 */
import { Tooltip } from "radix-ui";
import type { ProviderModel } from "../../../shared/providers.ts";
import { ModelBrandIcon } from "../../chat/models/ModelBrandIcon.tsx";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { hostedServiceTexts } from "../../shell/i18n/texts/hostedService.ts";
import { TooltipContent } from "../../shell/ui/Tooltip.tsx";

/**
 * With 6 models the row shows 4 badges and a count of 2 more. With exactly 4 there is no count.
 */
const SHOWN_COUNT = 4;

/** Lists a provider's models in one line. On hover and focus a tooltip shows all of them. */
export function AvailableModelList({
  models,
  providerName,
}: {
  /**
   * The order matters, because the row takes its badges from the front. The `id` values must be
   * unique, since they serve as React keys.
   */
  models: ProviderModel[];
  providerName: string;
}) {
  const texts = useTexts(hostedServiceTexts);
  // The full number, used for the row's accessible label and the tooltip's header. The row's own
  // remainder is `count - SHOWN_COUNT`.
  const count = models.length;
  return (
    <Tooltip.Root delayDuration={250}>
      <Tooltip.Trigger asChild>
        <ul
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard's way to the whole list
          tabIndex={0}
          aria-label={format(texts.viewAllModels, { count })}
          className="flex w-fit max-w-full items-center gap-1.5 rounded-badge"
        >
          {models.slice(0, SHOWN_COUNT).map((model) => (
            <ModelBadge key={model.id} model={model} providerName={providerName} compact />
          ))}
          {count > SHOWN_COUNT && (
            <li className="shrink-0 text-muted text-note">
              {format(texts.moreCount, { count: count - SHOWN_COUNT })}
            </li>
          )}
        </ul>
      </Tooltip.Trigger>
      <TooltipContent
        side="bottom"
        align="start"
        sideOffset={8}
        className="max-w-130 rounded-card border border-border bg-card p-3 text-primary shadow-menu"
      >
        <p className="mb-2 text-muted">{format(texts.allModelsHeader, { count })}</p>
        <ul className="flex flex-wrap gap-1.5">
          {models.map((model) => (
            <ModelBadge key={model.id} model={model} providerName={providerName} />
          ))}
        </ul>
      </TooltipContent>
    </Tooltip.Root>
  );
}

/**
 * Shows a model's icon and its label, or its id where the label is empty.
 */
function ModelBadge({
  model,
  providerName,
  compact = false,
}: {
  model: ProviderModel;
  providerName: string;
  /**
   * Set in the row only. It limits the width and lets the badge shrink, so that long names are cut
   * off with an ellipsis instead of pushing the others out. In the tooltip the badges wrap onto
   * new lines instead.
   */
  compact?: boolean;
}) {
  return (
    <li
      className={classNames(
        "flex h-6 items-center gap-1.5 rounded-badge bg-sunken px-2 text-note text-secondary",
        compact && "min-w-0 max-w-40",
      )}
    >
      <ModelBrandIcon
        modelId={model.id}
        label={model.label}
        providerName={providerName}
        className="size-3.5"
      />
      <span className="truncate">{model.label || model.id}</span>
    </li>
  );
}
