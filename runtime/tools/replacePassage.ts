import { type SeenFile, seenFile } from "./seenFiles.ts";
import { readExactText, replaceText } from "./textFiles.ts";

export interface Replacement {
  file: string;
  /** As the model has written it. */
  path: string;
  old_text: string;
  new_text: string;
  replace_all: boolean;
}

export interface Replaced {
  /** None where the new text stood there already. */
  count: number;
  /** Where the first one stands. */
  line: number;
  /** What `replaceText` says. */
  note: string;
  seen: SeenFile;
}

export async function replacePassage(replacement: Replacement): Promise<Replaced> {
  const { file, path, old_text, new_text, replace_all } = replacement;
  const text = await readExactText(file);
  // Models write "\n" whatever the file has.
  const inFileEnds = (passage: string) =>
    /^[^\n]*\r\n/.test(text) ? passage.replaceAll(/\r?\n/g, "\r\n") : passage;
  const [before, after] = [inFileEnds(old_text), inFileEnds(new_text)];
  const pieces = text.split(before);
  const count = pieces.length - 1;
  const lineOf = (above = "") => above.split("\n").length;
  if (count === 0) throw new Error(`old_text does not stand in ${path}. Read the file again`);
  // Models say a call again: what it adds would be there twice.
  const others = text.split(after);
  if (after.includes(before) && !others.some((rest) => rest.includes(before))) {
    return { count: 0, line: lineOf(others[0]), note: "", seen: await seenFile(file) };
  }
  if (count > 1 && !replace_all) {
    throw new Error(`old_text stands in ${path} ${count} times. Add lines around it, or set replace_all`);
  }
  const note = await replaceText(file, pieces.join(after));
  return { count, line: lineOf(pieces[0]), note, seen: await seenFile(file) };
}
