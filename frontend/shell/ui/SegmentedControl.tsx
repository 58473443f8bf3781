import { RadioGroup } from "radix-ui";
import { classNames } from "../classNames.ts";

interface SegmentedControlProps<Value extends string> {
  /** Says to screen readers what is being chosen. */
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  options: { value: Value; label: string }[];
  className?: string;
}

/** A few choices side by side, of which exactly one holds. */
export function SegmentedControl<Value extends string>({
  label,
  value,
  onChange,
  options,
  className,
}: SegmentedControlProps<Value>) {
  return (
    <RadioGroup.Root
      aria-label={label}
      value={value}
      onValueChange={(chosen) => onChange(chosen as Value)}
      className={classNames(
        "inline-flex shrink-0 rounded-row border border-border bg-sunken p-0.5",
        className,
      )}
    >
      {options.map((option) => (
        <RadioGroup.Item
          key={option.value}
          value={option.value}
          className="h-7 whitespace-nowrap rounded-badge border border-transparent px-3 text-list text-secondary transition-colors duration-120 hover:text-primary aria-checked:border-border aria-checked:bg-card aria-checked:font-medium aria-checked:text-primary"
        >
          {option.label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
