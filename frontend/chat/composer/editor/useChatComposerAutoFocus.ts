import { type RefObject, useEffect, useRef } from "react";
import { useSettingsStore } from "../../../settings/settingsStore.ts";
import { webPageHasKeyboard } from "../../../shell/webPageHasKeyboard.ts";
import { moveComposerCaretToEnd } from "./caret.ts";

/**
 * Focuses the editor when another conversation is shown and when a turn has ended. Also when the settings close but
 * cannot give the focus back, because the button that opened them is gone.
 */
export function useChatComposerAutoFocus(
  editorRef: RefObject<HTMLElement | null>,
  contextKey: string,
  isRunning: boolean,
  isMain: boolean,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new context is what this waits for
  useEffect(() => {
    if (isMain) return focusAfterPaint(editorRef, () => !document.activeElement?.closest("[role=alert]"));
  }, [editorRef, contextKey, isMain]);

  const wasRunning = useRef(isRunning);
  useEffect(() => {
    const hasEnded = wasRunning.current && !isRunning;
    wasRunning.current = isRunning;
    if (isMain && hasEnded && !isInUse(document.activeElement) && !webPageHasKeyboard())
      return focusAfterPaint(editorRef);
  }, [editorRef, isRunning, isMain]);

  const isInSettings = useSettingsStore(({ systemSettingsOpen }) => systemSettingsOpen);
  useEffect(() => {
    if (isMain && !isInSettings)
      return focusAfterPaint(editorRef, () => document.activeElement === document.body);
  }, [editorRef, isInSettings, isMain]);
}

/** Whether the user is writing something else, answering a question or choosing from a menu. */
function isInUse(element: Element | null): boolean {
  const inUse = "input, textarea, [contenteditable], [role=dialog], [role=alertdialog], [role=menu]";
  return element?.closest(inUse) != null;
}

function focusAfterPaint(editorRef: RefObject<HTMLElement | null>, isWanted = () => true): () => void {
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(() => {
      const editor = editorRef.current;
      if (editor?.isContentEditable && !document.hidden && isWanted()) moveComposerCaretToEnd(editor);
    });
  });
  return () => cancelAnimationFrame(frame);
}
