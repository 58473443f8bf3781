import { historyField } from "@codemirror/commands";
import { Compartment, EditorState, type Extension, type Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { useEffect, useRef } from "react";
import { isSaveKey } from "../../preview/isSaveKey.ts";
import { changedPart } from "./changedPart.ts";
import { type CodeLook, codeLook, colourCode } from "./codeLook.ts";
import { keepLineBreaks, lineBreakOf } from "./lineBreaks.ts";

export interface TextEditing {
  /**
   * The state of the editor when the same text was last edited, with its undo steps, or only the text as the user has
   * changed it.
   */
  draft?: EditorState | string;
  /** The user has just chosen to edit, so the editor takes the focus. */
  takesFocus: boolean;
  /** Called at each change. Without a state, the text is again the same as `value`. */
  onChange: (draft: EditorState | undefined) => void;
  onSave: () => void;
}

interface CodeViewerPreviewProps extends CodeLook {
  value: string;
  /** Without this the text can only be read. */
  editing?: TextEditing;
}

const access = new Compartment();
const reading: Extension = [EditorState.readOnly.of(true), EditorView.editable.of(false)];
const stored = { history: historyField };

/** A text with its colours, to be read or edited. If `value` changes, what the user has changed in the text stays. */
export default function CodeViewerPreview({
  value,
  language,
  dark,
  wrapsLines,
  paddedForBanner,
  ariaLabel,
  editing,
}: CodeViewerPreviewProps) {
  const box = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView>(undefined);
  const latest = useRef({ value, editing });
  latest.current = { value, editing };
  /** `value` in the editor's own form. As long as the editor's text equals it, there is nothing to save. */
  const given = useRef<Text>(undefined);
  // A text with unsaved changes keeps its own line breaks, whatever the file has by now.
  const draft = editing?.draft;
  const lineBreak = draft && typeof draft !== "string" ? draft.lineBreak : lineBreakOf(draft ?? value);
  const isEditing = editing !== undefined;

  useEffect(() => {
    const extensions = [
      codeLook({ language, dark, wrapsLines, paddedForBanner, ariaLabel }),
      keepLineBreaks(lineBreak),
      access.of(latest.current.editing ? [] : reading),
      EditorView.updateListener.of(({ docChanged, state }) => {
        if (docChanged) latest.current.editing?.onChange(given.current?.eq(state.doc) ? undefined : state);
      }),
    ];
    const replaced = view.current;
    const isUntouched = replaced && given.current?.eq(replaced.state.doc);
    const earlier = isUntouched ? undefined : (replaced?.state ?? latest.current.editing?.draft);
    const state =
      typeof earlier === "object"
        ? EditorState.fromJSON(earlier.toJSON(stored), { extensions }, stored)
        : EditorState.create({ doc: earlier ?? latest.current.value, extensions });
    given.current = state.toText(latest.current.value);
    if (typeof earlier === "string") {
      latest.current.editing?.onChange(given.current.eq(state.doc) ? undefined : state);
    }
    view.current = new EditorView({
      state,
      parent: box.current ?? undefined,
      scrollTo:
        replaced?.scrollSnapshot() ?? EditorView.scrollIntoView(state.selection.main.head, { y: "center" }),
    });
    replaced?.destroy();
    void colourCode(view.current, language);
  }, [language, dark, wrapsLines, paddedForBanner, ariaLabel, lineBreak]);

  useEffect(() => {
    const hearKey = (event: KeyboardEvent) => isSaveKey(event) && latest.current.editing?.onSave();
    // The editor's own key bindings would not react to Ctrl+S: the window has already called `preventDefault` for it,
    // so that the browser does not save the page.
    box.current?.addEventListener("keydown", hearKey);
    return () => view.current?.destroy();
  }, []);

  useEffect(() => {
    if (!view.current) return;
    const { state } = view.current;
    const text = state.toText(value);
    const isChanged = !given.current?.eq(state.doc);
    given.current = text;
    if (isChanged) latest.current.editing?.onChange(text.eq(state.doc) ? undefined : state);
    else if (!text.eq(state.doc)) view.current.dispatch({ changes: changedPart(state.doc, text) });
  }, [value]);

  useEffect(() => {
    view.current?.dispatch({ effects: access.reconfigure(isEditing ? [] : reading) });
    if (latest.current.editing?.takesFocus) view.current?.focus();
  }, [isEditing]);

  return <div ref={box} className="size-full min-h-0" />;
}
