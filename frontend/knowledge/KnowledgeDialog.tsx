import { FolderPlus, LoaderCircle, PenLine } from "lucide-react";
import { type KeyboardEvent, useId, useState } from "react";
import { isEvidenceCategory } from "../../shared/knowledge/records.ts";
import { leaveForms, useUnsavedEdits } from "../settings/views/unsavedEdits.ts";
import { useI18n, useTexts } from "../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../shell/i18n/texts/knowledgeBase.ts";
import { Button } from "../shell/ui/Button.tsx";
import { Dialog } from "../shell/ui/Dialog.tsx";
import { FieldLabel, fieldLabelLook } from "../shell/ui/FieldLabel.tsx";
import { Input } from "../shell/ui/Input.tsx";
import { Select } from "../shell/ui/Select.tsx";
import { TextArea } from "../shell/ui/TextArea.tsx";
import { createCategory, createNote } from "./knowledgeStore.ts";
import { defaultCategoryOf } from "./listing.ts";

const INVALID_NAME = /[\\/:*?"<>|]/;

export type KnowledgeDialogKind = "category" | "document";

interface KnowledgeDialogProps {
  kind: KnowledgeDialogKind;
  categories: string[];
  onClose: () => void;
}

export function KnowledgeDialog({ kind, categories, onClose }: KnowledgeDialogProps) {
  const { t } = useI18n();
  const texts = useTexts(knowledgeBaseTexts).local;
  const id = useId();
  const [name, setName] = useState("");
  const [text, setText] = useState("");
  const defaultCategory = defaultCategoryOf(categories, texts.defaultCategory);
  const [category, setCategory] = useState(defaultCategory);
  const [error, setError] = useState<string>();
  const [isBusy, setIsBusy] = useState(false);
  const isNote = kind === "document";
  useUnsavedEdits(id, isNote && text.trim() !== "");
  const leave = () => void leaveForms(onClose, id);

  const objection = () => {
    if (!name.trim()) return isNote ? texts.errorTitleRequired : texts.errorCategoryNameRequired;
    if (INVALID_NAME.test(name)) return isNote ? texts.errorInvalidTitle : texts.errorInvalidCategory;
    return isNote && !text.trim() ? texts.errorContentRequired : undefined;
  };
  const submit = async () => {
    setError(objection());
    if (objection() || isBusy) return;
    setIsBusy(true);
    try {
      await (isNote ? createNote(category, name.trim(), text) : createCategory(name.trim()));
      onClose();
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || texts.errorActionFailed);
      setIsBusy(false);
    }
  };
  const submitOnEnter = (event: KeyboardEvent) => {
    // While an input method is at work, Enter only picks its characters.
    if (event.key !== "Enter" || event.nativeEvent.isComposing || isNote) return;
    event.preventDefault();
    void submit();
  };

  const Icon = isBusy ? LoaderCircle : isNote ? PenLine : FolderPlus;
  // The host accepts new pages only directly in a category: not in a folder below one, nor among source material.
  const others = categories.filter(
    (path) => path !== defaultCategory && !path.includes("/") && !isEvidenceCategory(path),
  );
  return (
    <Dialog
      open
      onClose={leave}
      title={isNote ? texts.dialogNewNote : texts.dialogNewCategory}
      description={isNote ? texts.formNoteDesc : texts.formCategoryDesc}
      className={isNote ? "w-140" : undefined}
      footer={
        <>
          <Button variant="ghost" onClick={leave}>
            {t.common.cancel}
          </Button>
          <Button disabled={isBusy} onClick={submit}>
            <Icon size={14} className={isBusy ? "animate-spin" : undefined} />
            {isNote ? texts.confirmSaveNote : texts.confirmCreateCategory}
          </Button>
        </>
      }
    >
      <div className="space-y-4 pt-1">
        <div>
          <FieldLabel htmlFor={`${id}name`}>{isNote ? texts.titleLabel : texts.categoryNameLabel}</FieldLabel>
          <Input
            id={`${id}name`}
            autoFocus
            value={name}
            placeholder={isNote ? texts.titlePlaceholder : texts.categoryNamePlaceholder}
            onChange={({ target }) => setName(target.value)}
            onKeyDown={submitOnEnter}
          />
        </div>
        {isNote && (
          <>
            <div>
              <FieldLabel htmlFor={`${id}text`}>{texts.contentLabel}</FieldLabel>
              <TextArea
                id={`${id}text`}
                rows={6}
                value={text}
                placeholder={texts.contentPlaceholder}
                onChange={({ target }) => setText(target.value)}
              />
            </div>
            <fieldset className="min-w-0">
              <legend className={fieldLabelLook}>{texts.categoryLabel}</legend>
              <Select
                portal
                value={category}
                onChange={setCategory}
                options={[defaultCategory, ...others].map((path) => ({ value: path, label: path }))}
              />
              <p className="mt-1.5 text-muted text-note">{texts.categoryHint}</p>
            </fieldset>
          </>
        )}
        {error && (
          <p role="alert" className="text-danger text-list">
            {error}
          </p>
        )}
      </div>
    </Dialog>
  );
}
