import { type SeenFile, seenFile } from "./seenFiles.ts";
import { readExactText, replaceText } from "./textFiles.ts";

export interface Replacement {
  file: string;
  /** The path as the model has written it, for messages to the model. */
  path: string;
  old_text: string;
  new_text: string;
  replace_all: boolean;
}

export interface Replaced {
  count: number;
  /** The line in which the first replaced passage begins. */
  line: number;
  /** What `replaceText` says about a change of the file's encoding, if anything. */
  note: string;
  seen: SeenFile;
}

export async function replacePassage(replacement: Replacement): Promise<Replaced> {
  const { file, path, old_text, new_text, replace_all } = replacement;
  const text = await readExactText(file);
  // Models write "\n" even if the lines of the file end with "\r\n".
  const inFileEnds = (passage: string) =>
    /^[^\n]*\r\n/.test(text) ? passage.replaceAll(/\r?\n/g, "\r\n") : passage;
  const pieces = text.split(inFileEnds(old_text));
  const count = pieces.length - 1;
  if (count === 0) throw new Error(`old_text does not stand in ${path}. Read the file again`);
  if (count > 1 && !replace_all) {
    throw new Error(`old_text stands in ${path} ${count} times. Add lines around it, or set replace_all`);
  }
  const note = await replaceText(file, pieces.join(inFileEnds(new_text)));
  return { count, line: (pieces[0] as string).split("\n").length, note, seen: await seenFile(file) };
}
