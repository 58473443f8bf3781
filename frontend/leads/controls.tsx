// The small controls that the pieces of the customer page share.
import { Search } from "lucide-react";
import { type ComponentProps, type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { classNames } from "../shell/classNames.ts";
import { Input } from "../shell/ui/Input.tsx";

const SEARCH_DELAY_MS = 250;

interface TickBoxProps extends Omit<ComponentProps<"input">, "onChange"> {
  onChange: (checked: boolean) => void;
  labelClassName?: string;
}

/** A click on its children, or anywhere in its label, ticks it too. */
export function TickBox({ onChange, children, labelClassName, ...properties }: TickBoxProps) {
  return (
    <label className={classNames("flex cursor-pointer items-center gap-2 text-list", labelClassName)}>
      <input
        type="checkbox"
        className="size-3.5 shrink-0 cursor-pointer accent-accent"
        onChange={({ target }) => onChange(target.checked)}
        {...properties}
      />
      {children}
    </label>
  );
}

/** Tells its text once the typing pauses, and never the Latin letters from which an input method is making a word. */
export function SearchField({
  label,
  value,
  onSearch,
}: {
  label: string;
  value: string;
  onSearch: (text: string) => void;
}) {
  const [text, setText] = useState(value);
  const [isComposing, setComposing] = useState(false);
  const search = useEffectEvent(onSearch);
  const wanted = text.trim();
  useEffect(() => {
    if (isComposing || wanted === value) return;
    const timer = setTimeout(() => search(wanted), SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [wanted, value, isComposing]);
  return (
    <span className="relative flex min-w-44 flex-1 items-center">
      <Search size={14} className="pointer-events-none absolute left-2.5 text-muted" />
      <Input
        type="search"
        aria-label={label}
        placeholder={label}
        className="h-8 text-ellipsis rounded-row pl-8 text-list"
        value={text}
        onChange={({ target }) => setText(target.value)}
        onCompositionStart={() => setComposing(true)}
        onCompositionEnd={() => setComposing(false)}
      />
    </span>
  );
}

export function Field({
  label,
  className,
  children,
}: {
  label: string;
  className?: string;
  children: ReactNode;
}) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the child is the control
    <label className={classNames("grid min-w-0 gap-1", className)}>
      <span className="text-muted text-note">{label}</span>
      {children}
    </label>
  );
}

export function Chip({ className, ...properties }: ComponentProps<"span">) {
  return (
    <span
      className={classNames(
        "h-5 min-w-0 truncate rounded-badge bg-hover px-1.5 font-normal text-note text-secondary leading-5",
        className,
      )}
      {...properties}
    />
  );
}

/** One line that is cut off where it is too long, and whole in its tooltip. */
export function Line({ text, className }: { text: string; className?: string }) {
  return (
    <span title={text} className={classNames("block truncate", className)}>
      {text}
    </span>
  );
}

export function FailureLine({ message, className }: { message?: string; className?: string }) {
  if (!message) return null;
  return (
    <p
      role="alert"
      className={classNames(
        "wrap-anywhere select-text rounded-row bg-danger-soft px-3 py-2 text-danger text-list",
        className,
      )}
    >
      {message}
    </p>
  );
}
