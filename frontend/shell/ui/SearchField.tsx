import { Search, X } from "lucide-react";
import { type ComponentProps, useRef, useState } from "react";
import { classNames } from "../classNames.ts";
import { useI18n } from "../i18n/language.ts";
import { IconButton } from "./IconButton.tsx";
import { Input } from "./Input.tsx";

interface SearchFieldProps extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  /** The placeholder of the empty field, and its name for screen readers. */
  label: string;
  value: string;
  onChange: (text: string) => void;
}

/** An input that filters a list. It has the type "search", which browsers clear on Escape. */
export function SearchField({ label, value, onChange, className, ...properties }: SearchFieldProps) {
  const { t } = useI18n();
  const input = useRef<HTMLInputElement>(null);
  return (
    <span className={classNames("relative flex min-w-0 items-center", className)}>
      <Search size={14} className="pointer-events-none absolute left-2.5 text-muted" />
      <Input
        ref={input}
        type="search"
        aria-label={label}
        placeholder={label}
        className="h-8 text-ellipsis rounded-row px-8 text-list placeholder-shown:pr-2 [&::-webkit-search-cancel-button]:hidden"
        value={value}
        onChange={({ target }) => onChange(target.value)}
        {...properties}
      />
      {value && (
        <IconButton
          size="icon-xs"
          label={t.common.clearSearch}
          className="absolute right-0.5"
          // Pressing the clear button must not take the focus away from the input.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => {
            onChange("");
            input.current?.focus();
          }}
        >
          <X size={14} />
        </IconButton>
      )}
    </span>
  );
}

interface SubmittedSearchFieldProps {
  label: string;
  value: string;
  onSearch: (text: string) => void;
  className?: string;
}

/**
 * A search field for lists that an outside service filters. It doesn't search at each key, but on Enter, when it loses
 * the focus, and when it is cleared.
 */
export function SubmittedSearchField({ label, value, onSearch, className }: SubmittedSearchFieldProps) {
  const [text, setText] = useState(value);
  const submit = (text: string) => {
    if (text.trim() !== value) onSearch(text.trim());
  };
  return (
    <SearchField
      label={label}
      className={className}
      value={text}
      onChange={(text) => {
        setText(text);
        if (text === "") submit(text);
      }}
      onBlur={() => submit(text)}
      onKeyDown={({ key, nativeEvent }) => {
        if (key === "Enter" && !nativeEvent.isComposing) submit(text);
      }}
    />
  );
}
