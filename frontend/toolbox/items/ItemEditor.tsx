/*
 * Draws the dialog in which an item is edited, with the caller's fields on the left and the
 * instructions on the right, and a labelled text field for use among those fields. The values live
 * in the caller, and only the progress of saving and its failure are kept here. Cancelling and
 * closing go through `leaveForms`, while a successful save calls `onClose` directly.
 */
import { Dialog as Primitive } from "radix-ui";
import { type ComponentProps, type ReactNode, useId, useState } from "react";
import { Field } from "../../settings/views/providers/Field.tsx";
import { leaveForms, useUnsavedEdits } from "../../settings/views/unsavedEdits.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { itemEditorTexts } from "../../shell/i18n/texts/itemEditors.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogCloseButton, DialogFrame } from "../../shell/ui/Dialog.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { TextArea } from "../../shell/ui/TextArea.tsx";
import { refreshDiscovery } from "../discovery/discoveryStore.ts";
import { InstructionsBox } from "./InstructionsBox.tsx";

interface ItemEditorProps {
  title: string;
  instructionsLabel: string;
  instructions: string;
  onInstructionsChange: (text: string) => void;
  /**
   * Reported as unsaved edits under this form's id. It has no influence on the Save button, which
   * follows `canSave`.
   */
  hasEdits: boolean;
  canSave: boolean;
  /** If it rejects, the reason is shown and the form keeps what was typed. */
  save: () => Promise<void>;
  onClose: () => void;
  /** The form's fields, which stand beside the instructions. */
  children: ReactNode;
}

/** The frame of the two editors, for skills and for experts. */
export function ItemEditor({ title, hasEdits, canSave, save, onClose, children, ...body }: ItemEditorProps) {
  const { t, format } = useI18n();
  const texts = useTexts(itemEditorTexts);
  // Names this form both when its edits are reported and when it is left, so the two calls speak
  // of the same form.
  const formId = useId();
  const [isSaving, setIsSaving] = useState(false);
  const [failure, setFailure] = useState<string>();
  useUnsavedEdits(formId, hasEdits);
  // `onClose` is handed over and not called here, so that the form isn't closed before
  // `leaveForms` has dealt with its unsaved edits.
  const leave = () => void leaveForms(onClose, formId);

  // The steps wait for each other: discovery is read again only once the item is stored, and the
  // dialog closes only after that. If either of the first two rejects, `onClose` is skipped and
  // the dialog stays open with the reason in its footer.
  const handleSave = async () => {
    // Disables the Save button while the attempt runs, so a second click can't start another save.
    setIsSaving(true);
    try {
      await save();
      await refreshDiscovery();
      onClose();
    } catch (error) {
      setFailure(failureText(error));
      // Only a failure enables the button again. After a success the dialog is expected to go away
      // with `onClose`.
      setIsSaving(false);
    }
  };

  return (
    <DialogFrame open staysOnOutsidePress onClose={leave} className="h-full max-h-200 w-280">
      <header className="flex items-center gap-3 border-border border-b px-5 py-3">
        <Primitive.Title className="min-w-0 flex-1 truncate font-semibold text-h3">{title}</Primitive.Title>
        <DialogCloseButton className="-mr-1.5" />
      </header>
      <div className="flex min-h-0 flex-1">
        <div className="overlay-scroll w-80 shrink-0 space-y-2 border-border border-r px-5 py-3">
          {children}
        </div>
        <InstructionsBox
          className="min-w-0 flex-1 px-5 pt-3 pb-4"
          label={body.instructionsLabel}
          text={body.instructions}
          onChange={body.onInstructionsChange}
        />
      </div>
      <footer className="flex items-center gap-2 border-border border-t px-5 py-3">
        <p role="alert" className="min-w-0 flex-1 select-text text-danger text-list">
          {failure && format(texts.saveFailed, { reason: failure })}
        </p>
        <Button variant="ghost" onClick={leave}>
          {t.common.cancel}
        </Button>
        <Button disabled={!canSave || isSaving} onClick={handleSave}>
          {t.common.save}
        </Button>
      </footer>
    </DialogFrame>
  );
}

interface TextFieldProps extends Pick<ComponentProps<"input">, "placeholder" | "inputMode" | "autoFocus"> {
  label: string;
  value: string;
  onChange: (value: string) => void;
  /** The number of lines. Without it the field has a single one. */
  rows?: number;
  /**
   * Leave it undefined when nothing is wrong: an empty string would mark the field as invalid
   * without showing a reason.
   */
  problem?: string;
}

/**
 * `rows` chooses the control: 3 gives a text area of three lines, while undefined or 0 gives a
 * single-line input. Both get the same attributes, and `value` reaches them through `properties`.
 */
export function TextField({ label, onChange, rows, problem, ...properties }: TextFieldProps) {
  const id = useId();
  const control = {
    ...properties,
    id,
    "aria-invalid": problem !== undefined,
    "aria-describedby": problem && `${id}-problem`,
    // The type asks for nothing but `target.value`, so that one handler fits both the input and
    // the text area.
    onChange: ({ target }: { target: { value: string } }) => onChange(target.value),
  };
  return (
    <Field label={label} htmlFor={id}>
      {rows ? (
        <TextArea {...control} rows={rows} className="text-list" />
      ) : (
        <Input {...control} className="text-list aria-invalid:border-danger" />
      )}
      {problem && (
        <p id={`${id}-problem`} className="mt-1 text-danger text-note">
          {problem}
        </p>
      )}
    </Field>
  );
}
