import { Select } from "../shell/ui/Select.tsx";

interface LabelledSelectProps<Value extends string> {
  /** For assistive technology: in a bar, the chosen option says enough to the eye. */
  label: string;
  value: Value;
  options: { value: Value; label: string }[];
  onChange: (value: Value) => void;
  className: string;
}

/** A choice of the height of a bar's buttons. */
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
