import { useEffect, useState } from "react";
import { createStore, useStore } from "zustand";
import { readMemoryDocument } from "../../../shared/api/memory.ts";
import type { MemoryDocument } from "../../../shared/memory.ts";
import { announceMemoryChange, MEMORY_CHANGED_EVENT } from "../../run/pageEvents.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { memoryTexts } from "../../shell/i18n/texts/memory.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { type DocumentChoice, type MemoryEditIntent, saveIntent } from "./memoryEdits.ts";

interface DocumentState {
  /** Undefined while the document is being loaded, or if that has failed. */
  document?: MemoryDocument;
  loadFailure?: string;
  /** Set while the user edits the entry at this position in the file, or a new entry. */
  editing?: { at: number | "new"; text: string };
  /** The position of the entry that the user is asked about before it is deleted. */
  deleting?: number;
  isSaving: boolean;
  error?: string;
}

/** Loads one memory document and lets the user change it, for as long as the view is mounted. */
export function useMemoryDocument(choice: DocumentChoice) {
  const [editor] = useState(() => createEditor(choice));
  useEffect(() => {
    const { load } = editor.actions;
    void load();
    addEventListener(MEMORY_CHANGED_EVENT, load);
    return () => removeEventListener(MEMORY_CHANGED_EVENT, load);
  }, [editor]);
  return { ...useStore(editor.store), ...editor.actions };
}

function createEditor(choice: DocumentChoice) {
  const store = createStore<DocumentState>(() => ({ isSaving: false }));
  const { getState: get, setState: set } = store;
  let latestLoad = 0;
  let isStale = false;

  /**
   * The entry that is being edited or deleted is known only by its position. Until the user has finished, the document
   * must not be replaced by a newer one.
   */
  const isInUse = () => get().editing !== undefined || get().deleting !== undefined || get().isSaving;

  async function load(): Promise<void> {
    const thisLoad = ++latestLoad;
    const result = await callRoute(readMemoryDocument, choice).then(
      (document) => ({ document, loadFailure: undefined }),
      (error) => ({ document: undefined, loadFailure: failureText(error) }),
    );
    if (thisLoad !== latestLoad) return;
    isStale = isInUse();
    if (!isStale) set(result);
  }

  function change(state: Partial<DocumentState>): void {
    set(state);
    if (isStale && !isInUse()) void load();
  }

  async function persist(intent: MemoryEditIntent): Promise<void> {
    const { document, isSaving } = get();
    if (!document || isSaving) return;
    const texts = getTexts(memoryTexts);
    set({ isSaving: true, error: undefined });
    try {
      const saved = await saveIntent(choice, document.entries, intent);
      if (saved) {
        set({ document: saved, editing: undefined });
        announceMemoryChange(choice.workspacePath);
      } else {
        isStale = true;
        set({ error: texts.fileChangedOnDisk });
      }
    } catch (error) {
      set({ error: failureText(error) || texts.saveFailed });
    }
    change({ isSaving: false, deleting: undefined });
  }

  const actions = {
    load,
    edit: (editing: DocumentState["editing"]) => change({ editing }),
    askToDelete: (deleting: number | undefined) => change({ deleting }),
    commitEdit() {
      const { editing } = get();
      const content = editing?.text.trim();
      if (!editing || !content) return;
      void persist(
        editing.at === "new" ? { kind: "append", content } : { kind: "edit", index: editing.at, content },
      );
    },
    confirmDeletion() {
      const index = get().deleting;
      if (index !== undefined) void persist({ kind: "delete", index });
    },
  };
  return { store, actions };
}
