/*
 * Keeps a draft of the filter text while the user types, and reports it to the parent only once it
 * is finished.
 */
import { Search } from "lucide-react";
import { useState } from "react";
import { Input } from "../shell/ui/Input.tsx";

interface FilterBoxProps {
  label: string;
  value: string;
  onFilter: (text: string) => void;
}

/** Hands its text over with Enter, and when it is left. */
export function FilterBox({ label, value, onFilter }: FilterBoxProps) {
  const [text, setText] = useState(value);
  const apply = () => {
    // Once the parent has passed the new text back as value, leaving the field after Enter reports
    // nothing more. Enter that confirms an input method's characters does not count.
    if (text !== value) onFilter(text);
  };
  return (
    <span className="relative flex items-center">
      <Search size={14} className="pointer-events-none absolute left-2.5 text-muted" />
      <Input
        type="search"
        aria-label={label}
        placeholder={label}
        value={text}
        className="h-8 text-ellipsis rounded-row pl-8 text-list"
        onChange={({ target }) => setText(target.value)}
        onBlur={apply}
        onKeyDown={({ key, nativeEvent }) => {
          if (key === "Enter" && !nativeEvent.isComposing) apply();
        }}
      />
    </span>
  );
}
