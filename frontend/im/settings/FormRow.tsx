import { CircleQuestionMark } from "lucide-react";
import { Popover } from "radix-ui";
import type { ReactNode } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";

export function FormGroup({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section className="space-y-3">
      {title && <h3 className="font-medium text-muted text-note uppercase tracking-wide">{title}</h3>}
      {children}
    </section>
  );
}

interface FormRowProps {
  label: string;
  /** The id of the control that `label` names. Missing for a group of controls, which has its own accessible name. */
  htmlFor?: string;
  hint?: string;
  children: ReactNode;
}

export function FormRow({ label, htmlFor, hint, children }: FormRowProps) {
  return (
    <div className="grid grid-cols-[9.5rem_1fr] gap-x-4">
      <div className="flex h-9 items-center gap-0.5 text-list text-secondary">
        {htmlFor ? <label htmlFor={htmlFor}>{label}</label> : <span>{label}</span>}
        {hint && <Hint label={label} text={hint} />}
      </div>
      <div className="min-w-0">{children}</div>
    </div>
  );
}

function Hint({ label, text }: { label: string; text: string }) {
  const texts = useTexts(imChannelSettingsTexts);
  return (
    <Popover.Root>
      <Popover.Trigger asChild>
        <IconButton size="icon-xs" label={`${texts.viewHint}: ${label}`}>
          <CircleQuestionMark size={14} />
        </IconButton>
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          aria-label={label}
          align="start"
          collisionPadding={12}
          className="anchored-layer z-(--tavo-layer-menu) max-w-80 rounded-card border border-border bg-card px-3 py-2 text-list text-secondary shadow-menu outline-none"
        >
          {text}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}
