import { isUtf8 } from "node:buffer";
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { EXTRACT_NAME } from "../../../shared/knowledge/records.ts";
import { SourceText } from "./SourceText.ts";

/**
 * Reads the text of a cited file. For a document such as a PDF, that is the text which was extracted at its import.
 * Undefined if there is none.
 */
export async function readSourceText(file: string): Promise<SourceText | undefined> {
  try {
    const bytes = await readFile(file);
    const text = isUtf8(bytes) ? bytes.toString() : await readFile(join(dirname(file), EXTRACT_NAME), "utf8");
    return new SourceText(text, file);
  } catch {
    return undefined;
  }
}
