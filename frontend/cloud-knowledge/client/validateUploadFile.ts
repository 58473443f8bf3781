/*
 * Judges a file by its name and size alone, without reading its content, and returns a translated
 * message instead of throwing.
 */
import { format, getTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";

export const SUPPORTED_DOC_EXTENSIONS = [".pdf", ".docx", ".xlsx", ".pptx", ".txt", ".md", ".csv"];
const BYTES_PER_MB = 1024 * 1024;
export const MAX_UPLOAD_FILE_SIZE = 20 * BYTES_PER_MB;

export function validateUploadFile({ name, size }: Pick<File, "name" | "size">): {
  valid: boolean;
  error?: string;
} {
  const texts = getTexts(cloudKnowledgeTexts).service;
  // A name without a dot counts whole: `README` becomes `.readme` and is refused, while
  // `Plan.v2.PDF` becomes `.pdf`.
  const ext = `.${name.split(".").at(-1)}`.toLowerCase();
  if (!SUPPORTED_DOC_EXTENSIONS.includes(ext)) {
    const list = SUPPORTED_DOC_EXTENSIONS.join(", ");
    return { valid: false, error: format(texts.unsupportedFormat, { ext, list }) };
  }
  // A file of exactly 20 MB, 20,971,520 bytes, still passes.
  if (size > MAX_UPLOAD_FILE_SIZE) {
    const maxMB = MAX_UPLOAD_FILE_SIZE / BYTES_PER_MB;
    return { valid: false, error: format(texts.fileTooLarge, { maxMB }) };
  }
  return { valid: true };
}
