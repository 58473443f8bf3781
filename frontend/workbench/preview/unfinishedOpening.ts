import { createContext } from "react";
import { normalizedFsPath } from "../../shell/desktopBridge/fsPaths.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";

const KEY = "tavoagent.workbench.opening";

/** The path of the file that the viewers inside this context show. */
export const OpenedFile = createContext<string | undefined>(undefined);

/** Files that an earlier page never got to show, because it froze or crashed while opening them. */
const unfinished = new Set<string>(JSON.parse(localStorage.getItem(KEY) ?? "[]"));
const opening = new Map<string, object>();

let isLeaving = false;

const store = () => localStorage.setItem(KEY, JSON.stringify([...unfinished, ...opening.keys()]));

// A page that closes normally clears its marks, so that only one that freezes or crashes leaves some behind. `onFlush`
// is needed as well: when the program quits, "pagehide" comes too late.
const leave = () => {
  isLeaving = true;
  opening.clear();
  store();
};
onFlush(leave);
window.addEventListener("pagehide", leave);

/**
 * Whether the window once froze or crashed while opening this file. If it were opened unasked, that could happen at
 * every start of the program.
 */
export function wasLeftUnfinished(path: string): boolean {
  return unfinished.has(normalizedFsPath(path));
}

/** Called when the user wants to see a file although the window once froze or crashed while opening it. */
export function allowOpening(path: string): void {
  if (unfinished.delete(normalizedFsPath(path))) store();
}

/** Notes that a viewer has begun to open a file. Call the result once the viewer is done. */
export function noteOpening(path: string): () => void {
  if (isLeaving) return () => {};
  const file = normalizedFsPath(path);
  const mark = {};
  opening.set(file, mark);
  store();
  return () =>
    // The note about the opening stays until the page is idle, because the browser still has to lay out what was drawn.
    // If another part of the viewer opens the same file meanwhile, its own note takes the place of this one.
    requestIdleCallback(() => {
      if (opening.get(file) !== mark) return;
      opening.delete(file);
      store();
    });
}
