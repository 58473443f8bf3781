import { type KeyboardEvent, useState } from "react";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { RoutingChip } from "./RoutingChip.tsx";

interface EditInputProps {
  initialContent: string;
  agentName?: string;
  skillName?: string;
  onChange: (text: string) => void;
  /** Resolves to false when the text could not be sent; the editor then keeps it. */
  onSave: (text: string) => Promise<boolean>;
  onCancel: () => void;
}

/** The text field that takes a message's place while the user edits it. */
export function EditInput({
  initialContent,
  agentName,
  skillName,
  onChange,
  onSave,
  onCancel,
}: EditInputProps) {
  const { t } = useI18n();
  const [text, setText] = useState(initialContent);
  const [isSending, setIsSending] = useState(false);

  const save = async () => {
    if (isSending) return;
    setIsSending(true);
    if (!(await onSave(text))) setIsSending(false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const action =
      event.key === "Escape" ? onCancel : event.key === "Enter" && (event.ctrlKey || event.metaKey) && save;
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    void action();
  };

  return (
    <div className="edit-card">
      {(agentName || skillName) && (
        <p className="flex items-center gap-2 px-1 text-muted text-note">
          {t.chat.editingAs}
          <RoutingChip agentName={agentName} skillName={skillName} />
        </p>
      )}
      <textarea
        ref={focusAtEnd}
        aria-label={t.chat.edit}
        value={text}
        readOnly={isSending}
        onChange={({ target }) => {
          setText(target.value);
          onChange(target.value);
        }}
        onKeyDown={onKeyDown}
        className="edit-text overlay-scroll"
      />
      <div className="flex justify-end gap-2">
        <Button variant="ghost" size="sm" onClick={onCancel}>
          {t.common.cancel}
        </Button>
        <Button size="sm" disabled={isSending} onClick={() => void save()}>
          {t.chat.saveAndResend}
        </Button>
      </div>
    </div>
  );
}

function focusAtEnd(field: HTMLTextAreaElement | null): void {
  field?.focus();
  field?.setSelectionRange(field.value.length, field.value.length);
}
