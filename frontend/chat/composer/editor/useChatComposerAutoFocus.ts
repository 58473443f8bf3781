import { type RefObject, useEffect, useRef } from "react";
import { useSettingsStore } from "../../../settings/settingsStore.ts";
import { webPageHasKeyboard } from "../../../shell/webPageHasKeyboard.ts";
import { moveComposerCaretToEnd, resumeComposer } from "./caret.ts";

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
    if (isMain) return focusAfterPaint(editorRef, isOutsideToasts);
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

/** The toast that offers to undo a deletion takes the focus by itself. */
const isOutsideToasts = () => !document.activeElement?.closest("[role=alert]");

/** Whether the user is writing something else, answering a question, choosing from a menu or has selected text to copy. */
function isInUse(element: Element | null): boolean {
  const inUse = "input, textarea, [contenteditable], [role=dialog], [role=alertdialog], [role=menu]";
  return element?.closest(inUse) != null || getSelection()?.isCollapsed === false;
}

function focusAfterPaint(
  editorRef: RefObject<HTMLElement | null>,
  isWanted = () => true,
  focus = moveComposerCaretToEnd,
): () => void {
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(() => {
      const editor = editorRef.current;
      if (editor?.isContentEditable && !document.hidden && isWanted()) focus(editor);
    });
  });
  return () => cancelAnimationFrame(frame);
}

/**
 * Gives the focus to the composer of the main conversation, for instance when the pressed button disappears. Text that
 * is selected elsewhere stays so, for the user to copy it.
 */
export function focusComposer(): void {
  const editor = document.querySelector<HTMLElement>("main .composer-editor");
  const { isCollapsed = true, anchorNode = null } = getSelection() ?? {};
  if (isCollapsed || editor?.contains(anchorNode))
    focusAfterPaint({ current: editor }, isOutsideToasts, resumeComposer);
}
