/*
 * Draws an on/off switch as a button with a sliding thumb. It holds no state: a click only calls
 * `onChange`, and the thumb moves when the parent passes the new `checked`.
 */
import { classNames } from "../classNames.ts";

/**
 * `on` is how far the thumb moves when switched on, so it has to change along with the two widths.
 * With Tailwind's default spacing, "sm" has a track of 28px and a thumb of 12px: moved by 14px,
 * the thumb ends at 26px and leaves 2px, as much as on the left when off.
 */
const sizes = {
  sm: { track: "h-4 w-7", thumb: "size-3", on: "translate-x-[14px]" },
  md: { track: "h-5 w-9", thumb: "size-3.5", on: "translate-x-[18px]" },
  lg: { track: "h-6 w-10", thumb: "size-5", on: "translate-x-[16px]" },
};

interface ToggleProps {
  checked: boolean;
  /** Called without the new state: the parent has to invert `checked`. */
  onChange: () => void;
  size?: keyof typeof sizes;
  disabled?: boolean;
  className?: string;
  "aria-label"?: string;
}

export function Toggle({
  checked,
  onChange,
  size = "sm",
  disabled = false,
  className,
  "aria-label": label,
}: ToggleProps) {
  const { track, thumb, on } = sizes[size];
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      disabled={disabled}
      className={classNames(
        "inline-flex shrink-0 items-center rounded-full transition-colors duration-120 disabled:cursor-not-allowed disabled:opacity-50",
        track,
        checked ? "bg-accent" : "bg-border-strong",
        className,
      )}
      onClick={(event) => {
        // A switch inside a clickable row must not open the row.
        event.stopPropagation();
        onChange();
      }}
    >
      <span
        className={classNames(
          "rounded-full transition-transform duration-120",
          thumb,
          checked ? `bg-on-accent ${on}` : "translate-x-0.5 bg-card dark:bg-secondary",
        )}
      />
    </button>
  );
}
