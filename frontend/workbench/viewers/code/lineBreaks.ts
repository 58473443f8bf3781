import { EditorState, type Extension } from "@codemirror/state";
import { EditorView } from "codemirror";

/**
 * The characters that end the lines of a text. If the text mixes several kinds, each line ends at "\n", and a "\r"
 * before that stays in the line.
 */
export function lineBreakOf(text: string): string {
  const found = new Set(text.match(/\r\n|\r|\n/g));
  const [only = "\n"] = found;
  return found.size > 1 ? "\n" : only;
}

/** Has the editor keep the line breaks of the text, so that saving changes only what the user has edited. */
export function keepLineBreaks(lineBreak: string): Extension[] {
  return [
    EditorState.lineSeparator.of(lineBreak),
    // Pasted text may have line breaks of another kind.
    EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n|\r|\n/g, lineBreak)),
  ];
}
