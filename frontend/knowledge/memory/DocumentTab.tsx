/*
 * Shows the entries of one memory document and lets the user add, change and delete them. The
 * loaded document, the open edit, the entry awaiting deletion and the saving flag come from
 * useMemoryDocument; the component draws them and hands the user's actions back to it. A changed
 * text is reported through useUnsavedEdits, and actions that would replace the open edit go
 * through leaveForms first. Rows are sorted for the screen, but edits and deletions name an entry
 * by its position in the document.
 */
import { Brain, FolderKanban, Pencil, Plus, Trash2 } from "lucide-react";
import { leaveForms, useUnsavedEdits } from "../../settings/views/unsavedEdits.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { memoryTexts } from "../../shell/i18n/texts/memory.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { ConfirmDialog } from "../../shell/ui/ConfirmDialog.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { type DocumentChoice, sortDocumentEntries } from "./memoryEdits.ts";
import { EntryEditRow, ErrorNotice, HintLine, MemoryRow, MemoryTableSkeleton, RowFrame } from "./rows.tsx";
import { useMemoryDocument } from "./useMemoryDocument.ts";

/**
 * The values are keys of memoryTexts. `as const` keeps them literal, so that `texts[...]` below is
 * type-checked.
 */
const HINTS = { user: "tabUserHint", global: "tabGlobalHint", project: "tabProjectHint" } as const;

export function DocumentTab(choice: DocumentChoice) {
  const { t } = useI18n();
  const texts = useTexts(memoryTexts);
  const editor = useMemoryDocument(choice);
  const { document, loadFailure, editing, isSaving, error, edit, askToDelete } = editor;
  // A new entry is compared with "", so an untouched new row does not count as unsaved. Because
  // the typed text is trimmed first, adding only a space to the end of "likes tea" does not count
  // either.
  const savedText = typeof editing?.at === "number" ? document?.entries[editing.at]?.content : "";
  useUnsavedEdits("memory-entry", editing !== undefined && editing.text.trim() !== savedText);

  // Only one row can be in edit at a time, so opening another one replaces the current edit.
  const startEditing = (at: number | "new", text: string) => void leaveForms(() => edit({ at, text }));

  // The key gives each entry its own text box: moving from entry 2 to entry 5 mounts a new one,
  // which takes the focus again. The cancel button drops the text at once, while Escape goes
  // through leaveForms.
  const editRow = editing && (
    <EntryEditRow
      key={editing.at}
      text={editing.text}
      isSaving={isSaving}
      onChange={(text) => edit({ ...editing, text })}
      onSave={editor.commitEdit}
      onCancel={() => edit(undefined)}
      onEscape={() => void leaveForms(() => edit(undefined))}
    />
  );

  // The order of the checks matters: a failed load also leaves no document to show, and would look
  // like endless loading if the skeleton came first.
  function body() {
    if (loadFailure !== undefined) {
      return <ErrorState title={texts.loadFailed} detail={loadFailure} onRetry={editor.load} />;
    }
    if (!document) return <MemoryTableSkeleton />;
    if (document.path === null) {
      const icon = <FolderKanban size={22} />;
      return <EmptyState icon={icon} title={texts.noProjectTitle} hint={texts.noProjectDescription} />;
    }
    // While a new entry is being written, the list must be drawn even without entries, since the
    // edit row is part of it.
    if (document.entries.length === 0 && !editing) {
      return <EmptyState icon={<Brain size={22} />} title={texts.emptyTitle} hint={texts.emptyDescription} />;
    }
    // `index` is the position in the document, not on the screen. If the newest entry is the third
    // in the file, it is the top row, yet editing it sets `at` to 2.
    return (
      <ul className="divide-y divide-border">
        {sortDocumentEntries(document.entries).map(({ entry, index }) =>
          editing?.at === index ? (
            editRow
          ) : (
            <MemoryRow
              key={index}
              text={entry.content}
              date={entry.last ?? entry.created}
              actions={
                <>
                  <IconButton
                    label={texts.editEntry}
                    size="icon-xs"
                    disabled={isSaving}
                    onClick={() => startEditing(index, entry.content)}
                  >
                    <Pencil size={14} />
                  </IconButton>
                  <IconButton
                    label={texts.deleteEntry}
                    size="icon-xs"
                    className="hover:text-danger"
                    disabled={isSaving}
                    onClick={() => void leaveForms(() => askToDelete(index))}
                  >
                    <Trash2 size={14} />
                  </IconButton>
                </>
              }
            />
          ),
        )}
        {editing?.at === "new" && editRow}
      </ul>
    );
  }

  // The count and the add button need a document with a path, so both are missing during loading
  // and when no project is open.
  return (
    <div className="space-y-3">
      <HintLine
        hint={texts[HINTS[choice.category]]}
        count={document?.path ? document.entries.length : undefined}
      />
      {error && <ErrorNotice>{error}</ErrorNotice>}
      <RowFrame>{body()}</RowFrame>
      {document?.path && editing?.at !== "new" && (
        <Button variant="outline" disabled={isSaving} onClick={() => startEditing("new", "")}>
          <Plus size={15} />
          {texts.addEntry}
        </Button>
      )}
      <ConfirmDialog
        open={editor.deleting !== undefined}
        variant="danger"
        title={texts.deleteEntryTitle}
        message={texts.deleteEntryMessage}
        confirmText={t.common.delete}
        cancelText={t.common.cancel}
        busy={isSaving}
        busyText={texts.deleting}
        onConfirm={editor.confirmDeletion}
        onCancel={() => askToDelete(undefined)}
      />
    </div>
  );
}
