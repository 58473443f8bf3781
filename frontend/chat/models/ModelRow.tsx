/*
 * Draws one model as a list item with two separate buttons, one that chooses the model and one
 * that makes it the default. They are siblings because a button must not contain another. The row
 * keeps no state: it reports clicks through its callbacks and gets its flags from the caller.
 */
import { Check } from "lucide-react";
import type { ProviderConfig, ProviderModel } from "../../../shared/providers.ts";
import { classNames } from "../../shell/classNames.ts";
import { CapabilityBadge } from "./CapabilityBadge.tsx";
import { ModelBrandIcon } from "./ModelBrandIcon.tsx";
import { getEffectiveCaps } from "./modelCapabilities.ts";

interface ModelRowProps {
  model: ProviderModel;
  provider: ProviderConfig;
  /**
   * Independent of `isDefault`: a conversation can use one model while new ones start with
   * another.
   */
  isActive: boolean;
  /** New conversations use this model. */
  isDefault: boolean;
  onSelect: () => void;
  onSetDefault: () => void;
  defaultLabel: string;
  setDefaultLabel: string;
}

export function ModelRow({
  model,
  provider,
  isActive,
  isDefault,
  onSelect,
  onSetDefault,
  defaultLabel,
  setDefaultLabel,
}: ModelRowProps) {
  // Only the choosing button has `data-model-row`, so the arrow keys pass over the default button.
  // That one is hidden by opacity alone, which keeps it reachable with Tab, and it appears on
  // focus.
  return (
    <li
      className={classNames(
        "group flex h-8 items-center gap-2 rounded-badge pr-2 text-list hover:bg-hover",
        isActive && "bg-accent-soft hover:bg-accent-soft",
      )}
    >
      <button
        type="button"
        data-model-row
        aria-current={isActive}
        title={model.id}
        onClick={onSelect}
        className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-badge pl-2 text-left focus-visible:outline-offset-[-2px]"
      >
        <ModelBrandIcon modelId={model.id} label={model.label} providerName={provider.name} />
        <span className="truncate">{model.label || model.id}</span>
        {isActive && <Check size={14} className="shrink-0 text-accent" />}
      </button>
      {isDefault ? (
        <span className="shrink-0 text-muted text-note">{defaultLabel}</span>
      ) : (
        <button
          type="button"
          onClick={onSetDefault}
          className="shrink-0 rounded-badge px-1 text-muted text-note opacity-0 hover:text-accent focus-visible:opacity-100 group-hover:opacity-100"
        >
          {setDefaultLabel}
        </button>
      )}
      {getEffectiveCaps(model, provider).map((cap) => (
        <CapabilityBadge key={cap} cap={cap} />
      ))}
    </li>
  );
}
