import { EditorState, type Extension } from "@codemirror/state";
import { EditorView } from "codemirror";

/** What ends the lines of a text; in one that mixes them, a line keeps the rest of its own. */
export function lineBreakOf(text: string): string {
  const found = new Set(text.match(/\r\n|\r|\n/g));
  const [only = "\n"] = found;
  return found.size > 1 ? "\n" : only;
}

/** The text comes back as it was, also to the last line end. */
export function keepLineBreaks(lineBreak: string): Extension[] {
  return [
    EditorState.lineSeparator.of(lineBreak),
    // What is pasted has the line ends of elsewhere.
    EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n|\r|\n/g, lineBreak)),
  ];
}
