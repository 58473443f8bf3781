/*
 * Lets the user type or paste a text and add it to the selected knowledge base. Whether the dialog
 * is open is kept in the knowledge base store, while the typed values live in the component.
 * Adding goes through `useSubmission`, which gets `importText` as its task and supplies the busy
 * flag and the error shown under the fields. Leaving goes through `leaveForms`, which shares its
 * `id` with the registration of unsaved edits.
 */
import { LoaderCircle } from "lucide-react";
import { useId, useState } from "react";
import { leaveForms, useUnsavedEdits } from "../../settings/views/unsavedEdits.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { FieldLabel } from "../../shell/ui/FieldLabel.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { TextArea } from "../../shell/ui/TextArea.tsx";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";
import { useSubmission } from "../useSubmission.ts";
import { importText } from "./importText.ts";

export function TextUploadDialog() {
  const isOpen = useKnowledgeBaseStore(({ showTextUploadDialog }) => showTextUploadDialog);
  // The form is a component of its own so that it unmounts on closing: the next opening starts
  // with empty fields.
  return isOpen && <OpenDialog />;
}

function OpenDialog() {
  const { t } = useI18n();
  const texts = useTexts(cloudKnowledgeTexts).textUpload;
  const id = useId();
  const [title, setTitle] = useState("");
  const [text, setText] = useState("");
  const [sourceUrl, setSourceUrl] = useState("");
  const onClose = () => useKnowledgeBaseStore.getState().setShowTextUploadDialog(false);
  const { isBusy, error, setError, submit } = useSubmission(onClose);
  // Only the main text counts as unsaved work; a title or an address alone does not.
  useUnsavedEdits(id, text.trim() !== "");
  // Must pass the same `id` as `useUnsavedEdits`, since that ties this form to its registered
  // edits.
  const leave = () => void leaveForms(onClose, id);
  const add = () => {
    if (!title.trim()) return setError(texts.titleRequired);
    if (!text.trim()) return setError(texts.contentRequired);
    // The text goes in as a single section, without being cut into chunks here. An address of
    // blanks only is passed as undefined, not as an empty string.
    void submit(() =>
      importText(texts.uploadFailed, title.trim(), [text.trim()], sourceUrl.trim() || undefined),
    );
  };
  return (
    <Dialog
      open
      title={texts.title}
      className="w-150"
      onClose={leave}
      footer={
        <>
          <Button variant="ghost" onClick={leave}>
            {t.common.cancel}
          </Button>
          <Button disabled={isBusy || !title.trim() || !text.trim()} onClick={add}>
            {isBusy && <LoaderCircle size={14} className="animate-spin" />}
            {isBusy ? texts.uploading : texts.upload}
          </Button>
        </>
      }
    >
      <div className="space-y-4 pt-1">
        <div>
          <FieldLabel htmlFor={`${id}title`} isRequired>
            {texts.titleLabel}
          </FieldLabel>
          <Input
            id={`${id}title`}
            autoFocus
            value={title}
            placeholder={texts.titlePlaceholder}
            onChange={({ target }) => setTitle(target.value)}
          />
        </div>
        <div>
          <FieldLabel htmlFor={`${id}text`} isRequired>
            {texts.contentLabel}
          </FieldLabel>
          <TextArea
            id={`${id}text`}
            rows={10}
            value={text}
            placeholder={texts.contentPlaceholder}
            onChange={({ target }) => setText(target.value)}
          />
        </div>
        <div>
          <FieldLabel htmlFor={`${id}source`}>{texts.sourceUrlLabel}</FieldLabel>
          <Input
            id={`${id}source`}
            type="url"
            value={sourceUrl}
            placeholder="https://..."
            onChange={({ target }) => setSourceUrl(target.value)}
          />
        </div>
        {error && (
          <p role="alert" className="wrap-anywhere text-danger text-list">
            {error}
          </p>
        )}
      </div>
    </Dialog>
  );
}
