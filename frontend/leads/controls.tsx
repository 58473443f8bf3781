// Small controls that several parts of the customer page use.
import { type ComponentProps, type KeyboardEvent, useEffect, useEffectEvent, useState } from "react";
import { classNames } from "../shell/classNames.ts";
import { SearchField } from "../shell/ui/SearchField.tsx";

const SEARCH_DELAY_MS = 250;

interface TickBoxProps extends Omit<ComponentProps<"input">, "onChange"> {
  onChange: (checked: boolean) => void;
  labelClassName?: string;
}

/** A checkbox. A click on its children, or anywhere in its label, ticks it as well. */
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

/** Keys open the list of a `<select>`. By themselves, an arrow or a letter would at once choose another option. */
export function openByKey(event: KeyboardEvent<HTMLSelectElement>): void {
  if (event.ctrlKey || event.metaKey || !/^(Arrow|Page|Home|End|.$)/u.test(event.key)) return;
  event.preventDefault();
  event.currentTarget.showPicker();
}

/**
 * A search field that calls `onSearch` once the user stops typing. While he composes Chinese with an input method, the
 * Latin letters that he types are not searched for.
 */
export function DelayedSearch({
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
    <SearchField
      label={label}
      className="min-w-44 flex-1"
      value={text}
      onChange={setText}
      onCompositionStart={() => setComposing(true)}
      onCompositionEnd={() => setComposing(false)}
    />
  );
}

/** A text on one line. If it is too long, its end is cut off, also in Arabic, and the tooltip shows all of it. */
export function Line({ text, className }: { text: string; className?: string }) {
  return (
    <span dir="auto" title={text} className={classNames("block truncate text-left", className)}>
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
