import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";

/** Adds a text to the selected knowledge base. If that fails, resolves with `refusal`, followed by the reason. */
export async function importText(
  refusal: string,
  title: string,
  sections: string[],
  sourceUrl?: string,
): Promise<string | undefined> {
  const { upsertTextDoc, resetUploadState } = useKnowledgeBaseStore.getState();
  if (await upsertTextDoc(title, sections, sourceUrl)) return undefined;
  const { uploadError = "" } = useKnowledgeBaseStore.getState();
  // The dialog shows this error. If it stayed in the store, the page behind the dialog would show it too.
  resetUploadState();
  return `${refusal} ${uploadError}`;
}
