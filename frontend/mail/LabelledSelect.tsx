import { Select } from "../shell/ui/Select.tsx";

interface LabelledSelectProps<Value extends string> {
  /** For screen readers only. In a toolbar the chosen option explains itself. */
  label: string;
  value: Value;
  options: { value: Value; label: string }[];
  onChange: (value: Value) => void;
  className: string;
}

/** A select for a toolbar, as high as the buttons there. */
export function LabelledSelect<Value extends string>({
  label,
  onChange,
  className,
  ...choice
}: LabelledSelectProps<Value>) {
  return (
    <fieldset aria-label={label} className={`min-w-24 ${className}`}>
      <Select {...choice} portal className="h-8 rounded-row" onChange={(value) => onChange(value as Value)} />
    </fieldset>
  );
}
