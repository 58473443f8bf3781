import { ChevronDown } from "lucide-react";
import type { ComponentProps } from "react";
import { classNames } from "../classNames.ts";

interface NativeSelectProps extends Omit<ComponentProps<"select">, "onChange"> {
  options: { value: string; label: string }[];
  onChange: (value: string) => void;
}

/** The browser's own `<select>`: light enough for every row of a table, and no container cuts its menu off. */
export function NativeSelect({ options, onChange, className, ...properties }: NativeSelectProps) {
  return (
    <span
      className={classNames(
        "relative inline-flex h-8 shrink-0 items-center rounded-row border border-border-strong bg-card text-list",
        className,
      )}
    >
      <select
        className="size-full cursor-pointer appearance-none truncate rounded-[inherit] pr-7 pl-2.5 *:bg-card *:text-primary focus-visible:outline-offset-0"
        onChange={({ target }) => onChange(target.value)}
        {...properties}
      >
        {options.map(({ value, label }) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </select>
      <ChevronDown size={13} className="pointer-events-none absolute right-2 opacity-70" />
    </span>
  );
}
