import { Ban, ShieldAlert, TriangleAlert } from "lucide-react";
import { Dialog as Primitive } from "radix-ui";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { commandConfirmTexts } from "../../shell/i18n/texts/commandConfirm.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogCloseButton, DialogFrame } from "../../shell/ui/Dialog.tsx";
import type { CommandConfirmationRequest } from "./requestChannels.ts";

const levels = {
  warn: { Icon: TriangleAlert, tint: "bg-warning-soft text-warning" },
  danger: { Icon: ShieldAlert, tint: "bg-danger-soft text-danger" },
  block: { Icon: Ban, tint: "bg-danger-soft text-danger" },
};

interface CommandConfirmDialogProps {
  request: CommandConfirmationRequest;
  onConfirm: () => void;
  onCancel: () => void;
}

export function CommandConfirmDialog({ request, onConfirm, onCancel }: CommandConfirmDialogProps) {
  const texts = useTexts(commandConfirmTexts);
  const { level, command, reason } = request;
  const { Icon, tint } = levels[level];
  return (
    <DialogFrame
      open
      isDescribed
      staysOnOutsidePress
      onClose={onCancel}
      className="max-h-[85vh]"
      scrimClassName="bg-[rgb(0_0_0/40%)]"
    >
      <header className="flex items-start gap-3 px-5 pt-4 pb-3">
        <span className={classNames("grid size-10 shrink-0 place-items-center rounded-card", tint)}>
          <Icon size={19} />
        </span>
        <div className="min-w-0 flex-1">
          <Primitive.Title className="font-semibold text-h3">{texts[level].title}</Primitive.Title>
          <Primitive.Description className="text-list text-muted">
            {texts[level].description}
          </Primitive.Description>
        </div>
        <DialogCloseButton className="-mr-1.5" />
      </header>
      <div className="overlay-scroll min-h-0 space-y-3 px-5 pb-1">
        <pre className="wrap-anywhere select-text whitespace-pre-wrap rounded-row bg-sunken px-3 py-2 font-mono text-list">
          {command}
        </pre>
        {reason && (
          <p className={classNames("flex gap-2 rounded-row px-3 py-2 text-list", tint)}>
            <Icon size={15} className="mt-0.5 shrink-0" />
            {reason}
          </p>
        )}
      </div>
      <footer className="flex justify-end gap-2 px-5 pt-3 pb-4">
        <Button variant="ghost" onClick={onCancel}>
          {texts.cancel}
        </Button>
        {level !== "block" && (
          <Button variant={level === "danger" ? "destructive" : "default"} onClick={onConfirm}>
            {texts.confirm}
          </Button>
        )}
      </footer>
    </DialogFrame>
  );
}
