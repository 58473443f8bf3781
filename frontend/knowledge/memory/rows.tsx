/*
 * Holds the building blocks that the memory tabs share: the hint line, the error notice, the
 * frame, the loading placeholder, and the rows for reading and editing an entry. They keep no
 * entry data of their own; texts and callbacks come from the tab that uses them. The edit row
 * alone reaches outside its markup, with a key listener on the window for as long as it is
 * mounted.
 */
import { Check, CircleAlert, X } from "lucide-react";
import { Tooltip as Primitive } from "radix-ui";
import { type ReactNode, useEffect, useEffectEvent, useRef } from "react";
import { InlineNotice } from "../../settings/views/InlineNotice.tsx";
import { format, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { memoryTexts } from "../../shell/i18n/texts/memory.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { TooltipContent } from "../../shell/ui/Tooltip.tsx";

/** A text with more characters than this is cut to two lines. */
const CLAMP_THRESHOLD = 160;

/**
 * Only undefined hides the count. A count of 0 is printed, so a caller that does not want it must
 * pass undefined.
 */
export function HintLine({ hint, count }: { hint: string; count: number | undefined }) {
  const texts = useTexts(memoryTexts);
  return (
    <p className="flex items-baseline justify-between gap-4 text-muted text-note">
      {hint}
      {count !== undefined && (
        <span className="shrink-0 tabular-nums">{format(texts.totalCount, { count })}</span>
      )}
    </p>
  );
}

export function ErrorNotice({ children }: { children: ReactNode }) {
  return (
    <InlineNotice tone="danger" icon={<CircleAlert size={15} />}>
      {children}
    </InlineNotice>
  );
}

/** The scrolling frame around the entries, or around the notice that is shown when there are none. */
export function RowFrame({ children }: { children: ReactNode }) {
  return (
    <div className="overlay-scroll max-h-[max(16rem,100vh-21rem)] rounded-card border border-border bg-card">
      {children}
    </div>
  );
}

/**
 * Both bars get shorter from row to row, the first from 92% down to 56% and the second from 70%
 * down to 42%, so that they resemble lines of text.
 */
export function MemoryTableSkeleton() {
  const { t } = useI18n();
  return (
    <div role="status" aria-label={t.common.loading} className="divide-y divide-border">
      {[0, 1, 2, 3, 4].map((row) => (
        <div key={row} className="space-y-2 px-4 py-3">
          <div className="h-3 rounded-badge bg-hover" style={{ width: `${92 - 9 * row}%` }} />
          <div className="h-3 rounded-badge bg-hover" style={{ width: `${70 - 7 * row}%` }} />
        </div>
      ))}
    </div>
  );
}

interface MemoryRowProps {
  text: string;
  /** Stands before the date. */
  label?: ReactNode;
  /**
   * Printed as it comes, without formatting. A dash stands in when it is undefined.
   */
  date: string | undefined;
  /** Shown on hover and on focus. */
  actions: ReactNode;
}

/**
 * The actions are made transparent rather than removed, so the keyboard can still reach them, and
 * focusing one makes them visible.
 */
export function MemoryRow({ text, label, date, actions }: MemoryRowProps) {
  return (
    <li className="group flex items-start gap-3 py-2 pr-2 pl-4">
      <HoverableText text={text} />
      <span className="flex h-7 shrink-0 items-center gap-3 text-muted text-note tabular-nums">
        {label}
        {date ?? "—"}
      </span>
      <span className="flex shrink-0 opacity-0 transition-opacity duration-120 focus-within:opacity-100 group-hover:opacity-100">
        {actions}
      </span>
    </li>
  );
}

/**
 * A text of 160 characters is a plain paragraph; one of 161 is cut and becomes a tooltip trigger
 * with the full text. Length alone decides, so a short text with many line breaks is shown whole.
 * The trigger is a button, hence the classes that restore left alignment and text selection. It
 * needs a TooltipProvider further up.
 */
function HoverableText({ text }: { text: string }) {
  const look = "my-1 min-w-0 flex-1 whitespace-pre-wrap text-list wrap-anywhere";
  if (text.length <= CLAMP_THRESHOLD) return <p className={look}>{text}</p>;
  return (
    <Primitive.Root>
      <Primitive.Trigger className={`${look} cursor-default select-text text-left`}>
        <span className="line-clamp-2">{text}</span>
      </Primitive.Trigger>
      <TooltipContent
        side="top"
        align="start"
        sideOffset={6}
        className="max-h-(--radix-tooltip-content-available-height) max-w-140 overflow-y-auto text-wrap! whitespace-pre-wrap px-3 py-2 wrap-anywhere"
      >
        {text}
      </TooltipContent>
    </Primitive.Root>
  );
}

interface EntryEditRowProps {
  text: string;
  isSaving: boolean;
  onChange: (text: string) => void;
  onSave: () => void;
  /**
   * Called by the cancel button, apart from `onEscape`, so that the parent can drop the text at
   * once here and treat the key differently.
   */
  onCancel: () => void;
  onEscape: () => void;
}

/**
 * The parent holds the text: typing only calls `onChange`, and the box shows what comes back in
 * `text`.
 */
export function EntryEditRow({ text, isSaving, onChange, onSave, onCancel, onEscape }: EntryEditRowProps) {
  const texts = useTexts(memoryTexts);
  const box = useRef<HTMLTextAreaElement>(null);
  // Runs on mount only, and puts the cursor behind the last character. If it ran after each
  // change, the cursor would jump to the end while the user types in the middle.
  useEffect(() => {
    const end = box.current?.value.length ?? 0;
    box.current?.focus();
    box.current?.setSelectionRange(end, end);
  }, []);
  // Lets the listener, which is registered once, call the `onEscape` of the latest render instead
  // of the one from the first.
  const pressEscape = useEffectEvent(onEscape);
  useEffect(() => {
    const leaveRow = (event: KeyboardEvent) => {
      // During input with an IME, Escape belongs to the composition and must not leave the row.
      // The key is also left alone when the focus is outside this text box, for example on one of
      // the buttons.
      if (event.key !== "Escape" || event.isComposing || event.target !== box.current) return;
      // Otherwise the dialog around this row would get the Escape key too, and close.
      event.stopPropagation();
      pressEscape();
    };
    // Capturing on the window puts this ahead of listeners on the document and on elements, so
    // stopping the event keeps it from them. The removal must name the same function and the same
    // capture setting, or the listener would stay.
    window.addEventListener("keydown", leaveRow, { capture: true });
    return () => window.removeEventListener("keydown", leaveRow, { capture: true });
  }, []);
  // While saving, the box is read-only rather than disabled, so it keeps the focus. A text of
  // nothing but spaces cannot be saved with the button.
  return (
    <li className="flex items-end gap-2 bg-sunken p-2">
      <textarea
        ref={box}
        aria-label={texts.entryLabel}
        placeholder={texts.entryPlaceholder}
        value={text}
        readOnly={isSaving}
        onChange={({ target }) => onChange(target.value)}
        className="field-sizing-content max-h-[calc(12lh+1rem)] min-h-[calc(2lh+1rem)] min-w-0 flex-1 resize-y rounded-row border border-border-strong bg-card px-2 py-1.5 text-list placeholder:text-muted focus-visible:outline-offset-0"
      />
      <IconButton label={texts.cancelEdit} size="icon-xs" disabled={isSaving} onClick={onCancel}>
        <X size={15} />
      </IconButton>
      <IconButton
        label={texts.saveEntry}
        size="icon-xs"
        variant="default"
        disabled={isSaving || text.trim() === ""}
        onClick={onSave}
      >
        <Check size={15} />
      </IconButton>
    </li>
  );
}
