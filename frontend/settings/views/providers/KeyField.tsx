/*
 * Renders a controlled text input for a secret, with a button that switches between dots and plain
 * text. The parent holds the value and gets every edit through `onChange`; only the visibility is
 * kept here.
 */
import { Eye, EyeOff } from "lucide-react";
import { type ComponentProps, useState } from "react";
import { useI18n } from "../../../shell/i18n/language.ts";
import { IconButton } from "../../../shell/ui/IconButton.tsx";
import { Input } from "../../../shell/ui/Input.tsx";

/**
 * These attributes go straight to the input. `form` lets the field submit a form that it is not
 * inside.
 */
interface KeyFieldProps extends Pick<ComponentProps<"input">, "id" | "form" | "autoFocus" | "placeholder"> {
  value: string;
  /** For servers on the user's own computer, which often need no key. */
  isOptional?: boolean;
  onChange: (value: string) => void;
}

/** An API key, hidden until the user wants to see it. */
export function KeyField({ value, onChange, isOptional, placeholder, ...properties }: KeyFieldProps) {
  const { t } = useI18n();
  const texts = t.settings.providerCard;
  // Each newly mounted field starts hidden, so reopening an editor does not reveal the key again.
  const [isShown, setShown] = useState(false);
  // The icon shows what a click will do, not the present state.
  const Icon = isShown ? EyeOff : Eye;
  return (
    <div className="relative">
      <Input
        {...properties}
        type={isShown ? "text" : "password"}
        className="pr-10 font-mono"
        placeholder={placeholder ?? (isOptional ? texts.apiKeyOptional : texts.apiKeyPlaceholder)}
        autoComplete="off"
        spellCheck={false}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      <IconButton
        size="icon-xs"
        className="absolute top-1 right-1"
        label={isShown ? t.settingsExtras.aiServices.hideApiKey : t.settingsExtras.aiServices.showApiKey}
        onClick={() => setShown(!isShown)}
      >
        <Icon size={15} />
      </IconButton>
    </div>
  );
}
