import type { Actions, GridAction } from "../actions.ts";
import { isComposing } from "../dom/elements.ts";
import { isFilterHeader } from "../model/filtering.ts";
import { type Direction, hasCellBeside } from "../model/selection.ts";
import type { ViewParts } from "./commands.ts";
import { openSortFilter } from "./pointer.ts";

const ARROWS: Record<string, Direction> = {
  ArrowLeft: "left",
  ArrowUp: "up",
  ArrowRight: "right",
  ArrowDown: "down",
};

/** Keys and the clipboard count only while the keyboard focus is on the cells. */
export function bindKeys(parts: ViewParts, { report }: Actions): void {
  const { overlay, editor } = parts.surface;
  overlay.addEventListener("keydown", (event) => {
    if (isComposing(event) || (event.ctrlKey && event.metaKey)) return;
    const isShortcut = event.ctrlKey || event.metaKey;
    const command = isShortcut ? shortcutFor(parts, event) : commandFor(parts, event);
    if (!command) return;
    event.preventDefault();
    event.stopPropagation();
    if (typeof command === "function") command();
    else report(command);
  });
  for (const name of ["copy", "cut", "paste"] as const) {
    overlay.addEventListener(name, (event) => {
      if (editor.hasFocus) return;
      event.preventDefault();
      event.stopPropagation();
      const data = event.clipboardData ?? undefined;
      report(name === "paste" ? { type: "paste", what: "all", data } : { type: name, data });
    });
  }
}

type Command = GridAction | (() => void) | undefined;

/** Plain copying, cutting and pasting are left to the browser, whose events carry the clipboard. */
function shortcutFor({ selecting }: ViewParts, { key, altKey, shiftKey }: KeyboardEvent): Command {
  const letter = key.toLowerCase();
  if (letter === "v")
    return altKey === shiftKey ? undefined : { type: "paste", what: altKey ? "format" : "text" };
  if (altKey) return undefined;
  if (letter === "a") return () => selecting.selectAllCells(true);
  if (letter === "z") return { type: shiftKey ? "redo" : "undo" };
  return letter === "y" ? { type: "redo" } : undefined;
}

function commandFor({ surface, selecting, editing }: ViewParts, event: KeyboardEvent): Command {
  const { key, shiftKey, altKey } = event;
  const { data } = surface;
  const finishAndMove = (direction: Direction) => () => {
    editing.finish();
    selecting.move(direction, false);
  };
  if (key === "ArrowDown" && altKey && isFilterHeader(data, data.activeCell))
    return () => openSortFilter(surface, data.activeCell);
  const arrow = ARROWS[key];
  if (arrow) return () => selecting.move(arrow, shiftKey);
  if (key === "Tab") {
    // With no cell left on that side Tab goes on to the next control, or the keyboard could not leave the grid.
    const isLeaving = !surface.editor.cell && !hasCellBeside(data, shiftKey ? "left" : "right");
    return isLeaving ? undefined : finishAndMove(shiftKey ? "left" : "right");
  }
  if (key === "Enter") return finishAndMove(shiftKey ? "up" : "down");
  if (key === "Backspace" || key === "Delete") {
    // With a picture selected, the key means the picture, not the cell that was selected before.
    return surface.images.hasSelection ? () => {} : { type: "clear", what: "text" };
  }
  if (key === "F2") return { type: "start-edit" };
  if (key === " ") return () => shiftKey && selecting.start({ ri: data.selector.ri, ci: -1 }, true);
  if (key === "Escape") {
    if (surface.editor.cell) return { type: "cancel-edit" };
    // With nothing to drop, Escape is the page's.
    return data.clipboard && (() => surface.dropClipboard());
  }
  // Where the selection's text field has the focus, the text arrives there, in whatever way it was typed.
  const isTyped = event.target === surface.overlay && key.length === 1 && !altKey;
  return isTyped ? { type: "start-edit", text: key } : undefined;
}
