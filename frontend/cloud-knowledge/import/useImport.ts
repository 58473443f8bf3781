import { useState } from "react";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";

interface ImportTexts {
  uploadFailed: string;
  uploadError: string;
}

/** Adds a text to the selected knowledge base; a dialog that could not do so stays open and says why. */
export function useImport(texts: ImportTexts, onDone: () => void) {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const start = async (title: string, sections: string[], sourceUrl?: string) => {
    setError(undefined);
    setBusy(true);
    try {
      const { upsertTextDoc } = useKnowledgeBaseStore.getState();
      if (await upsertTextDoc(title, sections, sourceUrl)) return onDone();
      const { uploadError = "", resetUploadState } = useKnowledgeBaseStore.getState();
      setError(`${texts.uploadFailed} ${uploadError}`);
      // It stands in the dialog; below it, it would outlast a second try.
      resetUploadState();
    } catch (failure) {
      setError((failure as Error).message || texts.uploadError);
    } finally {
      setBusy(false);
    }
  };
  return { isBusy, error, setError, start };
}
