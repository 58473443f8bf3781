import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";

/** Adds a text to the selected knowledge base. What keeps it out is given behind `refusal`. */
export async function importText(
  refusal: string,
  title: string,
  sections: string[],
  sourceUrl?: string,
): Promise<string | undefined> {
  const { upsertTextDoc, resetUploadState } = useKnowledgeBaseStore.getState();
  if (await upsertTextDoc(title, sections, sourceUrl)) return undefined;
  const { uploadError = "" } = useKnowledgeBaseStore.getState();
  // The dialog tells it; on the page behind it, it would outlast a second try.
  resetUploadState();
  return `${refusal} ${uploadError}`;
}
