/*
 * Collects a name and an optional description, for a new knowledge base or for an existing one.
 * The store decides which dialog is open: a flag for creating, the edited record itself for
 * editing. Both hand their wording and save action to one shared form, which checks and trims the
 * input before it submits. A failed save leaves the form open with its text intact, so the user
 * can try again.
 */
import { LoaderCircle } from "lucide-react";
import { useId, useState } from "react";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { FieldLabel } from "../../shell/ui/FieldLabel.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { TextArea } from "../../shell/ui/TextArea.tsx";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";
import { useSubmission } from "../useSubmission.ts";

export function CreateKnowledgeBaseDialog() {
  const texts = useTexts(cloudKnowledgeTexts).dialog;
  const isOpen = useKnowledgeBaseStore(({ showCreateKbDialog }) => showCreateKbDialog);
  const { createKb, setShowCreateKbDialog } = useKnowledgeBaseStore.getState();
  // Returning null unmounts the form, so a draft is dropped on closing and the next dialog starts
  // with empty fields.
  if (!isOpen) return null;
  return (
    <NameDialog
      title={texts.createTitle}
      descriptionPlaceholder={texts.descriptionPlaceholder}
      submitText={texts.create}
      busyText={texts.creating}
      failure={texts.createFailed}
      onSubmit={createKb}
      onClose={() => setShowCreateKbDialog(false)}
    />
  );
}

export function EditKnowledgeBaseDialog() {
  const { t } = useI18n();
  const texts = useTexts(cloudKnowledgeTexts).dialog;
  const edited = useKnowledgeBaseStore(({ showEditKbDialog }) => showEditKbDialog);
  const { updateKb, setShowEditKbDialog } = useKnowledgeBaseStore.getState();
  // The form copies name and description into its own state on mount. The key makes it start anew
  // for another knowledge base instead of keeping the earlier one's text.
  if (!edited) return null;
  return (
    <NameDialog
      key={edited.KbId}
      title={texts.editTitle}
      name={edited.Name}
      description={edited.Description}
      descriptionPlaceholder={texts.descriptionEditPlaceholder}
      submitText={t.common.save}
      failure={texts.updateFailed}
      onSubmit={(name, description) => updateKb(edited.KbId, name, description)}
      onClose={() => setShowEditKbDialog(undefined)}
    />
  );
}

interface NameDialogProps {
  title: string;
  name?: string;
  description?: string | undefined;
  descriptionPlaceholder: string;
  submitText: string;
  /**
   * Without it, the submit text stays while saving and only the spinner shows progress.
   */
  busyText?: string;
  failure: string;
  /** Resolves with whether the service has saved it. */
  onSubmit: (name: string, description?: string) => Promise<boolean>;
  onClose: () => void;
}

function NameDialog(properties: NameDialogProps) {
  const { title, descriptionPlaceholder, submitText, busyText, failure, onSubmit, onClose } = properties;
  const { t } = useI18n();
  const texts = useTexts(cloudKnowledgeTexts).dialog;
  // Prefixes the ids of both fields, so that each label finds its own field even if another form
  // is on the page.
  const id = useId();
  const [name, setName] = useState(properties.name ?? "");
  const [description, setDescription] = useState(properties.description ?? "");
  const { isBusy, error, setError, submit } = useSubmission(onClose);
  const save = () => {
    // Enter in the name field calls this directly and bypasses the disabled button, so both
    // conditions are checked again here. Without the first, a second Enter would send the same
    // save twice. The message for a missing name can appear only by way of Enter, because the
    // button is disabled for a blank name.
    if (isBusy) return;
    if (!name.trim()) return setError(texts.nameRequired);
    // Spaces around the text are dropped, and a blank description is passed as undefined: "
    // Prices " and "  " arrive as "Prices" and undefined. The submission takes undefined as
    // success and a text as the error to show.
    void submit(async () =>
      (await onSubmit(name.trim(), description.trim() || undefined)) ? undefined : failure,
    );
  };
  return (
    <Dialog
      open
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button variant="ghost" onClick={onClose}>
            {t.common.cancel}
          </Button>
          <Button disabled={isBusy || !name.trim()} onClick={save}>
            {isBusy && <LoaderCircle size={14} className="animate-spin" />}
            {(isBusy && busyText) || submitText}
          </Button>
        </>
      }
    >
      <div className="space-y-4 pt-1">
        <div>
          <FieldLabel htmlFor={`${id}name`} isRequired>
            {texts.nameLabel}
          </FieldLabel>
          <Input
            id={`${id}name`}
            autoFocus
            value={name}
            placeholder={texts.namePlaceholder}
            onChange={({ target }) => setName(target.value)}
            onKeyDown={({ key, nativeEvent }) => {
              // While an input method is at work, Enter only picks its characters.
              if (key === "Enter" && !nativeEvent.isComposing) save();
            }}
          />
        </div>
        <div>
          <FieldLabel htmlFor={`${id}description`}>{texts.descriptionLabel}</FieldLabel>
          <TextArea
            id={`${id}description`}
            rows={3}
            value={description}
            placeholder={descriptionPlaceholder}
            onChange={({ target }) => setDescription(target.value)}
          />
        </div>
        {error && (
          <p role="alert" className="text-danger text-list">
            {error}
          </p>
        )}
      </div>
    </Dialog>
  );
}
