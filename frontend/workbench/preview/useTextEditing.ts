import { useRef, useState } from "react";
import type { TextEditing } from "../viewers/code/CodeViewerPreview.tsx";
import { askAboutUnsaved } from "./askAboutUnsaved.ts";
import type { FileVersion } from "./fileVersion.ts";
import { showFailedSave } from "./saveEditedFile.ts";
import { type SavedText, saveText } from "./saveText.ts";
import { keepText, type TextDraft } from "./textDraft.ts";
import { dropUnsavedWork, unsavedWorkOf } from "./unsavedWork.ts";

interface TextFile {
  filePath: string;
  version: FileVersion;
  hasMark: boolean;
  onSaved: (saved: SavedText) => void;
  /** Shows the file as it is on disk. */
  onDiscard: () => void;
}

/** Switches a text between reading and editing. */
export function useTextEditing({ filePath, version, hasMark, onSaved, onDiscard }: TextFile) {
  // A text with unsaved changes opens in the editor, as the user has left it.
  const [isEditing, setEditing] = useState(() => unsavedWorkOf(filePath) !== undefined);
  const [isSaving, setSaving] = useState(false);
  /**
   * True while a save runs. `isSaving` changes only when the view is drawn again, and the user may press Ctrl+S once
   * more before that.
   */
  const saving = useRef(false);
  const takesFocus = useRef(false);

  const handleSave = async () => {
    if (saving.current) return;
    saving.current = true;
    setSaving(true);
    try {
      const saved = await saveText(filePath);
      if (saved) onSaved(saved);
      if (!unsavedWorkOf(filePath)) setEditing(false);
    } catch (error) {
      showFailedSave(filePath, error);
    }
    saving.current = false;
    setSaving(false);
  };

  const work = unsavedWorkOf<TextDraft>(filePath);
  const editing: TextEditing | undefined = isEditing
    ? {
        draft: work?.draft.state,
        takesFocus: takesFocus.current,
        onChange(state) {
          if (!state) return dropUnsavedWork(filePath);
          // `base` stays the version that the edits began from, though the file may have changed since.
          const { base, draft } = unsavedWorkOf<TextDraft>(filePath) ?? { base: version, draft: { hasMark } };
          keepText(filePath, base, { state, hasMark: draft.hasMark });
        },
        onSave: () => void handleSave(),
      }
    : undefined;

  return {
    editing,
    isSaving,
    start() {
      takesFocus.current = true;
      setEditing(true);
    },
    async stop() {
      if (!unsavedWorkOf(filePath)) return setEditing(false);
      if (await askAboutUnsaved([filePath])) onDiscard();
    },
  };
}
