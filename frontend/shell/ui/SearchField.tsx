import { Search, X } from "lucide-react";
import { type ComponentProps, useRef, useState } from "react";
import { classNames } from "../classNames.ts";
import { useI18n } from "../i18n/language.ts";
import { IconButton } from "./IconButton.tsx";
import { Input } from "./Input.tsx";

interface SearchFieldProps extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  /** Stands in the empty field. */
  label: string;
  value: string;
  onChange: (text: string) => void;
}

/** Takes what narrows a list down. The browser lets Escape empty it. */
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
          // The field keeps the keyboard.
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

/** For lists that a service narrows down: hands its text over with Enter, when it is left, and when it is emptied. */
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
