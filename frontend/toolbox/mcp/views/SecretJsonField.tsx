import { Eye, EyeOff } from "lucide-react";
import { type ComponentProps, useState } from "react";
import { Field } from "../../../settings/views/providers/Field.tsx";
import { useTexts } from "../../../shell/i18n/language.ts";
import { mcpTexts } from "../../../shell/i18n/texts/mcp.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { TextArea } from "../../../shell/ui/TextArea.tsx";
import { SecretMask } from "../SecretMask.ts";

interface SecretJsonFieldProps extends Omit<ComponentProps<"textarea">, "onChange"> {
  id: string;
  label: string;
  hides: ConstructorParameters<typeof SecretMask>[0];
  /** The whole text, with its secrets in the clear. */
  value: string;
  onChange: (value: string) => void;
}

/** A JSON text whose keys and tokens are hidden until the user asks to see them. */
export function SecretJsonField({
  label,
  hides,
  value,
  onChange,
  children,
  ...properties
}: SecretJsonFieldProps) {
  const texts = useTexts(mcpTexts);
  const [mask] = useState(() => new SecretMask(hides));
  const [isShown, setShown] = useState(false);
  // The text as the user is typing it, shown unmasked until he leaves the field: a value that was hidden after each key
  // press could not be finished.
  const [typed, setTyped] = useState<string>();
  const Icon = isShown ? EyeOff : Eye;
  const toggle = (
    <Button variant="ghost" size="sm" className="-mr-2" onClick={() => setShown(!isShown)}>
      <Icon size={14} />
      {isShown ? texts.hideValues : texts.showValues}
    </Button>
  );
  return (
    <Field label={label} htmlFor={properties.id} aside={toggle}>
      <TextArea
        {...properties}
        spellCheck={false}
        className="font-mono text-list aria-invalid:border-danger"
        value={isShown ? value : (typed ?? mask.hide(value))}
        onBlur={() => setTyped(undefined)}
        onChange={({ target, nativeEvent }) => {
          setTyped((nativeEvent as InputEvent).inputType === "insertFromPaste" ? undefined : target.value);
          onChange(mask.reveal(target.value));
        }}
      />
      {children}
    </Field>
  );
}
