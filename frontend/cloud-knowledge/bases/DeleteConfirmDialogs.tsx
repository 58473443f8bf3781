/*
 * Asks for confirmation before a knowledge base or a document is deleted. The store holds the id
 * of the item in question; setting it opens the matching dialog and clearing it closes the dialog.
 * Both variants only supply wording and store actions to one shared dialog, which runs the
 * deletion and shows a failure in place.
 */
import { type ReactNode, useState } from "react";
import { format, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { ConfirmDialog } from "../../shell/ui/ConfirmDialog.tsx";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";
import { useSubmission } from "../useSubmission.ts";

export function DeleteKbConfirmDialog() {
  const texts = useTexts(cloudKnowledgeTexts).panel;
  const id = useKnowledgeBaseStore(({ showDeleteKbConfirm }) => showDeleteKbConfirm);
  // Only the loaded list is searched, so the name is undefined if the item is not in it; the
  // message then shows the id instead.
  const name = useKnowledgeBaseStore(({ kbList }) => kbList.find(({ KbId }) => KbId === id)?.Name);
  const { deleteKb, setShowDeleteKbConfirm } = useKnowledgeBaseStore.getState();
  // The key on the dialog below matters because the dialog freezes its question on mount: another
  // id has to mount a new one, or the old name would stay.
  if (!id) return null;
  return (
    <DeleteDialog
      key={id}
      title={texts.deleteKbTitle}
      onDelete={() => deleteKb(id)}
      onClose={() => setShowDeleteKbConfirm(undefined)}
    >
      {format(texts.deleteKbMessageStart, { name: name ?? id })}
      <strong className="font-semibold text-danger">{texts.deleteKbCascade}</strong>
      {texts.deleteKbMessageEnd}
    </DeleteDialog>
  );
}

export function DeleteDocConfirmDialog() {
  const texts = useTexts(cloudKnowledgeTexts).panel;
  const id = useKnowledgeBaseStore(({ showDeleteDocConfirm }) => showDeleteDocConfirm);
  const title = useKnowledgeBaseStore(({ docList }) => docList.find(({ DocId }) => DocId === id)?.Title);
  const { deleteDoc, setShowDeleteDocConfirm } = useKnowledgeBaseStore.getState();
  if (!id) return null;
  return (
    <DeleteDialog
      key={id}
      title={texts.deleteDocTitle}
      onDelete={() => deleteDoc(id)}
      onClose={() => setShowDeleteDocConfirm(undefined)}
    >
      {format(texts.deleteDocMessage, { name: title ?? id })}
    </DeleteDialog>
  );
}

interface DeleteDialogProps {
  title: string;
  children: ReactNode;
  /** Resolves with whether the deletion has succeeded. */
  onDelete: () => Promise<boolean>;
  onClose: () => void;
}

/**
 * The deletion reports failure by resolving with false, while the submission expects an error text
 * or undefined. The confirm handler translates one into the other: true becomes undefined, false
 * becomes the failure text, which then appears under the question.
 */
function DeleteDialog({ title, children, onDelete, onClose }: DeleteDialogProps) {
  const { t } = useI18n();
  const texts = useTexts(cloudKnowledgeTexts).panel;
  // The deleted item leaves the store before the dialog closes, so its name is kept here.
  const [question] = useState(children);
  const { isBusy, error, submit } = useSubmission(onClose);
  return (
    <ConfirmDialog
      open
      title={title}
      message={
        <>
          {question}
          {error && (
            <span role="alert" className="mt-2 block text-danger">
              {error}
            </span>
          )}
        </>
      }
      confirmText={texts.confirmDelete}
      cancelText={t.common.cancel}
      variant="danger"
      busy={isBusy}
      onConfirm={() => submit(async () => ((await onDelete()) ? undefined : texts.deleteFailed))}
      onCancel={onClose}
    />
  );
}
