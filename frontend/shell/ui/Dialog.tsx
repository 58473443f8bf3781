import { X } from "lucide-react";
import { Dialog as Primitive } from "radix-ui";
import type { ReactNode } from "react";
import { classNames } from "../classNames.ts";
import { useI18n } from "../i18n/language.ts";
import { Button } from "./Button.tsx";
import { useFocusReturn } from "./useFocusReturn.ts";

interface DialogProps {
  open: boolean;
  /** Escape, a press beside the dialog and its close button; the owner changes `open`. */
  onClose: () => void;
  /** For where Escape means less than closing, such as a step back. */
  onEscape?: () => void;
  title: string;
  description?: string;
  children: ReactNode;
  /** The buttons at the lower right, the confirming one last. */
  footer?: ReactNode;
  /** For another width than 480 px. */
  className?: string;
}

/** The frame of every dialog that holds more than one question. */
export function Dialog({
  open,
  onClose,
  onEscape,
  title,
  description,
  children,
  footer,
  className,
}: DialogProps) {
  return (
    <DialogFrame
      open={open}
      onClose={onClose}
      onEscape={onEscape}
      isDescribed={description !== undefined}
      className={className}
    >
      <header className="flex items-start gap-3 px-5 pt-4 pb-2">
        <div className="min-w-0 flex-1">
          <Primitive.Title className="font-semibold text-h3 leading-7">{title}</Primitive.Title>
          {description && (
            <Primitive.Description className="text-list text-muted">{description}</Primitive.Description>
          )}
        </div>
        <DialogCloseButton className="-mr-1.5" />
      </header>
      <div className="overlay-scroll min-h-0 flex-1 px-5 pt-1 pb-5">{children}</div>
      {footer && (
        <footer className="flex justify-end gap-2 border-border border-t px-5 py-3">{footer}</footer>
      )}
    </DialogFrame>
  );
}

interface DialogFrameProps
  extends Pick<DialogProps, "open" | "onClose" | "onEscape" | "children" | "className"> {
  /** Whether the children hold a `Dialog.Description` of Radix. */
  isDescribed?: boolean;
  /** For a dialog that a stray click must not close. */
  staysOnOutsidePress?: boolean;
  scrimClassName?: string;
}

/** The bare card over the dimmed page, for a dialog with a layout of its own. Give it a `Dialog.Title` of Radix. */
export function DialogFrame({
  open,
  onClose,
  onEscape,
  children,
  className,
  isDescribed,
  staysOnOutsidePress,
  scrimClassName,
}: DialogFrameProps) {
  const focusReturn = useFocusReturn();
  return (
    <Primitive.Root open={open} onOpenChange={(opened) => !opened && onClose()}>
      <Primitive.Portal>
        <Primitive.Overlay
          className={classNames(
            "dialog-scrim fixed inset-0 z-(--tavo-layer-dialog) grid grid-cols-1 grid-rows-1 place-items-center bg-scrim p-6",
            scrimClassName,
          )}
        >
          <Primitive.Content
            {...focusReturn}
            {...(!isDescribed && { "aria-describedby": undefined })}
            className={classNames(
              "dialog-panel flex max-h-full w-120 max-w-full flex-col rounded-dialog border border-border bg-card shadow-dialog outline-none",
              className,
            )}
            onEscapeKeyDown={(event) => {
              if (onEscape) event.preventDefault();
              onEscape?.();
            }}
            onInteractOutside={(event) => staysOnOutsidePress && event.preventDefault()}
          >
            {children}
          </Primitive.Content>
        </Primitive.Overlay>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

export function DialogCloseButton({ className }: { className?: string }) {
  const { t } = useI18n();
  return (
    <Primitive.Close asChild>
      <Button variant="ghost" size="icon-xs" aria-label={t.common.close} className={className}>
        <X size={16} />
      </Button>
    </Primitive.Close>
  );
}
