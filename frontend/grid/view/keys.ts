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

/** The grid reacts to keys and to clipboard events only while its cells have the keyboard focus. */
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

/** Ctrl+C, Ctrl+X and Ctrl+V are left to the browser, whose copy, cut and paste events give access to the clipboard. */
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
    // If there is no cell left on that side, Tab moves the focus to the next control of the page. Otherwise the
    // keyboard could never leave the grid.
    const isLeaving = !surface.editor.cell && !hasCellBeside(data, shiftKey ? "left" : "right");
    return isLeaving ? undefined : finishAndMove(shiftKey ? "left" : "right");
  }
  if (key === "Enter") return finishAndMove(shiftKey ? "up" : "down");
  if (key === "Backspace" || key === "Delete") {
    // While a picture is selected, Backspace and Delete must not empty the cell that was selected before it.
    return surface.images.hasSelection ? () => {} : { type: "clear", what: "text" };
  }
  if (key === "F2") return { type: "start-edit" };
  if (key === " ") return () => shiftKey && selecting.start({ ri: data.selector.ri, ci: -1 }, true);
  if (key === "Escape") {
    if (surface.editor.cell) return { type: "cancel-edit" };
    // Escape removes the frame around copied cells. If there is none, the key is left to the page that embeds the grid.
    return data.clipboard && (() => surface.dropClipboard());
  }
  // A typed character starts an edit here only if the overlay itself has the focus. If the selection's text field has
  // it, the text arrives there, and `Selector` starts the edit.
  const isTyped = event.target === surface.overlay && key.length === 1 && !altKey;
  return isTyped ? { type: "start-edit", text: key } : undefined;
}
