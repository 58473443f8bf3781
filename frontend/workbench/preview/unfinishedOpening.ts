import { createContext } from "react";
import { normalizedFsPath } from "../../shell/desktopBridge/fsPaths.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";

const KEY = "tavoagent.workbench.opening";

/** The file that the viewers below show. */
export const OpenedFile = createContext<string | undefined>(undefined);

/** Files that an earlier page never got to show: it hung, or crashed over them. */
const unfinished = new Set<string>(JSON.parse(localStorage.getItem(KEY) ?? "[]"));
const opening = new Map<string, object>();

let isLeaving = false;

const store = () => localStorage.setItem(KEY, JSON.stringify([...unfinished, ...opening.keys()]));

// Only a page that hangs leaves its marks behind. When the program quits, "pagehide" comes too late to clear them.
const leave = () => {
  isLeaving = true;
  opening.clear();
  store();
};
onFlush(leave);
window.addEventListener("pagehide", leave);

/** Whether the window hung over this file: opening it by itself would hang each start. */
export function wasLeftUnfinished(path: string): boolean {
  return unfinished.has(normalizedFsPath(path));
}

/** The user wants to see it all the same. */
export function allowOpening(path: string): void {
  if (unfinished.delete(normalizedFsPath(path))) store();
}

/** Notes that a viewer is at work. Call the result once it is done. */
export function noteOpening(path: string): () => void {
  if (isLeaving) return () => {};
  const file = normalizedFsPath(path);
  const mark = {};
  opening.set(file, mark);
  store();
  return () =>
    // What was drawn must still be laid out, and the next part of the viewer may take over.
    requestIdleCallback(() => {
      if (opening.get(file) !== mark) return;
      opening.delete(file);
      store();
    });
}
