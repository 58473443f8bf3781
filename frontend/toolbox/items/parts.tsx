/*
 * Provides the building blocks for lists and dialogs of skills and experts: cards and their grid,
 * placeholders, a detail dialog and a menu for creating items. The cards and the dialog take their
 * content and actions from the caller. `DiscoveryStatus` and `CreateMenu` reach further: the first
 * reads the discovery store, the second opens a chat or starts an upload by itself.
 */
import { ChevronDown, FolderUp, PencilLine, Plus, Sparkles } from "lucide-react";
import { Dialog as Primitive } from "radix-ui";
import type { ReactNode } from "react";
import { navigateToChatWithInput } from "../../chat/openConversation.ts";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { skillTexts } from "../../shell/i18n/texts/skills.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogCloseButton, DialogFrame } from "../../shell/ui/Dialog.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { Menu, MenuItem } from "../../shell/ui/Menu.tsx";
import { refreshDiscovery, useDiscoveryStore } from "../discovery/discoveryStore.ts";
import type { ItemKind } from "./itemFiles.ts";
import { uploadFolder } from "./uploadFolder.ts";

/**
 * Fits as many columns of at least 320px as there is room for, and shares the rest among them.
 * With gaps of 12px, a width of 1000px holds three, since 3 × 320 + 2 × 12 is 984. The inner `min`
 * keeps a narrow container from overflowing: at 280px the single column is 280px wide.
 */
export const cardGrid = "grid grid-cols-[repeat(auto-fill,minmax(min(320px,100%),1fr))] gap-3";

interface ItemCardProps {
  icon: ReactNode;
  name: string;
  /** Shown after the name. */
  tags?: ReactNode;
  description: string;
  /** Shown at the right end of the card. It can be clicked without opening the card. */
  control?: ReactNode;
  footer?: ReactNode;
  /**
   * Mutes only the name. The icon comes from the caller, so an `IconTile` in it needs the flag as
   * well.
   */
  isOff?: boolean;
  /**
   * Without it the name is plain text and the card's border does not react to the pointer.
   */
  onOpen?: () => void;
  className?: string;
}

/**
 * The list item is `relative`, so that the button with the name can stretch over the whole card.
 * `control` is `relative` too and comes later in the document, which puts it above that button and
 * lets it take its own clicks. Tags and footer are not raised this way.
 */
export function ItemCard({
  icon,
  name,
  tags,
  description,
  control,
  footer,
  isOff,
  onOpen,
  className,
}: ItemCardProps) {
  const nameLooks = classNames("truncate font-medium", isOff && "text-muted");
  return (
    <li
      className={classNames(
        "group relative flex min-h-23.5 min-w-0 gap-3 rounded-card border border-border bg-card p-3 transition-colors duration-120",
        onOpen && "hover:border-border-strong",
        className,
      )}
    >
      {icon}
      <div className="flex min-w-0 flex-1 flex-col">
        <div className="flex h-7 items-center gap-1.5">
          {onOpen ? (
            // This button covers the card, which can't be a button itself since it holds others.
            <button
              type="button"
              title={name}
              onClick={onOpen}
              className={classNames(nameLooks, "covering-button rounded-card")}
            >
              {name}
            </button>
          ) : (
            <span className={nameLooks}>{name}</span>
          )}
          {tags}
          {control && <span className="relative ml-auto flex pl-1">{control}</span>}
        </div>
        <p className="line-clamp-2 break-words text-muted text-note">{description}</p>
        {footer && (
          <div className="mt-auto flex items-center gap-1.5 overflow-hidden pt-2 text-muted text-note">
            {footer}
          </div>
        )}
      </div>
    </li>
  );
}

/**
 * The tile is hidden from screen readers, so whatever its icon says must also stand in the text
 * beside it.
 */
export function IconTile({ isOff, children }: { isOff?: boolean; children: ReactNode }) {
  return (
    <span
      aria-hidden
      className={classNames(
        "grid size-10 shrink-0 place-items-center overflow-hidden rounded-xl text-[18px]",
        isOff ? "bg-hover text-secondary" : "bg-clay-soft text-clay",
      )}
    >
      {children}
    </span>
  );
}

/**
 * The blocks have the minimum height of an `ItemCard` and use the same grid, so the page moves
 * little when the real cards replace them. They hold no text, hence the label on the container.
 */
export function LoadingCards() {
  const { loading } = useTexts(skillTexts);
  return (
    <div role="status" aria-label={loading} className={cardGrid}>
      {[1, 2, 3, 4, 5, 6].map((place) => (
        <div key={place} className="h-23.5 rounded-card bg-hover" />
      ))}
    </div>
  );
}

/** Shown above the lists while skills and experts are being read for the first time, or when that has failed. */
export function DiscoveryStatus() {
  const texts = useTexts(skillTexts);
  const error = useDiscoveryStore((state) => state.error);
  // What counts is that `workspace` is set, not that it holds any items, so an empty result does
  // not look like loading.
  const isLoaded = useDiscoveryStore((state) => state.workspace !== undefined);
  // Checked before `isLoaded`, since after a failed first reading the placeholders would otherwise
  // stay and hide the reason.
  if (error) return <ErrorState title={texts.loadFailed} detail={error} onRetry={refreshDiscovery} />;
  return isLoaded ? null : <LoadingCards />;
}

interface DetailDialogProps {
  icon: ReactNode;
  title: string;
  tags?: ReactNode;
  controls?: ReactNode;
  footer?: ReactNode;
  onClose: () => void;
  children: ReactNode;
}

/**
 * The dialog is open for as long as it is rendered, so `onClose` must make the caller stop
 * rendering it. Only the children scroll, while the header and the footer stay in place.
 */
export function DetailDialog({ icon, title, tags, controls, footer, onClose, children }: DetailDialogProps) {
  return (
    <DialogFrame open onClose={onClose} className="w-180">
      <header className="flex items-center gap-3 px-5 pt-4 pb-3">
        {icon}
        <Primitive.Title className="truncate font-semibold text-h3">{title}</Primitive.Title>
        {tags}
        {/* The close button comes first in the document, so that it gets the focus when the dialog opens, and not a
           switch. */}
        <DialogCloseButton className="order-last -mr-1.5" />
        <span className="ml-auto flex shrink-0 items-center gap-3">{controls}</span>
      </header>
      <div className="overlay-scroll min-h-0 flex-1 space-y-3 px-5 pb-5">{children}</div>
      {footer && (
        <footer className="flex items-center gap-1 border-border border-t px-5 py-3">{footer}</footer>
      )}
    </DialogFrame>
  );
}

/**
 * `whitespace-pre-line` keeps the line breaks of a plain string, so a caller can pass several
 * lines joined with `\n`, as the catalogue does with its security reports.
 */
export function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <h3 className="font-medium text-list text-secondary">{label}</h3>
      <div className="mt-0.5 select-text whitespace-pre-line break-words text-list">{children}</div>
    </div>
  );
}

interface CreateMenuProps {
  kind: ItemKind;
  label: string;
  /** What is put into the composer when the user wants the agent to write the skill or expert. */
  prompt: string;
  onManualCreate: () => void;
  children?: ReactNode;
}

/**
 * The caller's own entries go between manual creation and the upload. The promise of
 * `uploadFolder` is dropped on purpose: it shows its failures in a toast, so there is nothing to
 * handle here.
 */
export function CreateMenu({ kind, label, prompt, onManualCreate, children }: CreateMenuProps) {
  const texts = useTexts(skillTexts);
  const trigger = (
    <Button>
      <Plus size={15} />
      {label}
      <ChevronDown size={14} />
    </Button>
  );
  return (
    <Menu trigger={trigger} align="end">
      <MenuItem icon={<Sparkles size={15} />} onSelect={() => navigateToChatWithInput(prompt)}>
        {texts.aiCreate}
      </MenuItem>
      <MenuItem icon={<PencilLine size={15} />} onSelect={onManualCreate}>
        {texts.manualCreate}
      </MenuItem>
      {children}
      <MenuItem icon={<FolderUp size={15} />} onSelect={() => void uploadFolder(kind)}>
        {texts.uploadFolder}
      </MenuItem>
    </Menu>
  );
}
