/*
 * Puts the current model's name on a button that opens the model list in a popover. The open state
 * lives here, and the list closes itself through `onClose` once a choice is made. Key presses
 * inside the popover bubble up to one handler, which moves the focus through the rows, so the rows
 * need no key handling of their own.
 */
import { ChevronDown, Package } from "lucide-react";
import { Popover } from "radix-ui";
import { type KeyboardEvent, useState } from "react";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { menuSurface } from "../../shell/ui/menuLooks.ts";
import { settingsBarButton } from "../composer/settingsBar/settingsBarButton.ts";
import { ModelBrandIcon } from "./ModelBrandIcon.tsx";
import { ModelSelector } from "./ModelSelector.tsx";
import { useConversationModel } from "./useConversationModel.ts";

/** Shows the conversation's model and lets the user choose another. With null it is the model of new conversations. */
export function ModelPickerButton({ conversationId }: { conversationId: string | null }) {
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  const { provider, model, isUsable } = useConversationModel(conversationId);
  // `||` rather than `??`, so that an empty label falls back to the id too.
  const display = model ? model.label || model.id : t.chatExtras.models.choose;
  return (
    <Popover.Root open={open} onOpenChange={setOpen}>
      <Popover.Trigger title={display} className={classNames(settingsBarButton, !isUsable && "text-accent")}>
        <span className="flex min-w-0 items-center gap-1.5 @max-[530px]:hidden">
          {model && <ModelBrandIcon modelId={model.id} label={model.label} providerName={provider?.name} />}
          <span className="max-w-45 truncate">{display}</span>
          <ChevronDown size={13} className={classNames("shrink-0 text-faint", open && "rotate-180")} />
        </span>
        <Package size={16} aria-label={display} className="@min-[531px]:hidden" />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          side="top"
          align="start"
          sideOffset={6}
          collisionPadding={8}
          aria-label={t.chatExtras.models.title}
          onKeyDown={moveBetweenRows}
          className={classNames(menuSurface, "anchored-layer w-85 p-0")}
        >
          <ModelSelector
            conversationId={conversationId}
            active={provider && model ? { providerId: provider.id, modelId: model.id } : null}
            onClose={() => setOpen(false)}
          />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

/**
 * Finds the rows in the page by `data-model-row` at each key press, so it follows whatever the
 * search has left in the list.
 */
function moveBetweenRows(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  // While an input method is composing text in the search field, the arrow keys belong to its list
  // of candidates.
  if (!step || event.nativeEvent.isComposing) return;
  event.preventDefault();
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-model-row]")];
  // Is -1 while the focus is in the search field: down then gives 0, and up gives -2, which is
  // raised to 0, so both go to the first row. Past the last row there is no element, and the focus
  // stays.
  const place = rows.indexOf(document.activeElement as HTMLElement);
  rows[Math.max(0, place + step)]?.focus();
}
