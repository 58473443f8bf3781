import { create } from "zustand";
import { normalizedFsPath } from "../../shell/desktopBridge/fsPaths.ts";
import type { FileVersion } from "./fileVersion.ts";

/** What the user has changed in a file and not saved yet. */
export interface UnsavedWork<Draft = unknown> {
  /** The state of the file that the edits began from. */
  base: FileVersion;
  /** Whatever the file's viewer needs to go on: a text, or a workbook's content. */
  draft: Draft;
  /**
   * The file as a save would write it, for the program's next start. Unless `isLeaving`, the user goes on working, and
   * must not be disturbed by this.
   */
  toBytes: (isLeaving: boolean) => Promise<Uint8Array | undefined>;
}

/**
 * The unsaved work of every file, by its path. It lives on, whatever tab or conversation is shown, until it is saved or
 * the user gives it up; `keptWork.ts` takes it from one run of the program to the next. A viewer that is mounted for a
 * file looks here before it reads the disk.
 */
const useUnsavedWorkStore = create<{ works: Readonly<Record<string, UnsavedWork>> }>()(() => ({ works: {} }));

export function allUnsavedWork(): Readonly<Record<string, UnsavedWork>> {
  return useUnsavedWorkStore.getState().works;
}

export function unsavedWorkOf<Draft>(path: string): UnsavedWork<Draft> | undefined {
  return useUnsavedWorkStore.getState().works[normalizedFsPath(path)] as UnsavedWork<Draft> | undefined;
}

/** Stores the user's unsaved work on a file, which counts as changed from now on. */
export function keepUnsavedWork<Draft>(path: string, work: UnsavedWork<Draft>): void {
  useUnsavedWorkStore.setState(({ works }) => ({ works: { ...works, [normalizedFsPath(path)]: work } }));
}

/** Called when the work on a file is saved or given up. */
export function dropUnsavedWork(path: string): void {
  if (!unsavedWorkOf(path)) return;
  useUnsavedWorkStore.setState(({ works }) => {
    const { [normalizedFsPath(path)]: _, ...others } = works;
    return { works: others };
  });
}

/**
 * Calls back when the unsaved work on a file is saved or given up while no viewer is mounted for it. An open workbook,
 * for example, then has to end its worker.
 */
export function whenUnsavedWorkEnds(path: string, callback: () => void): () => void {
  const key = normalizedFsPath(path);
  return useUnsavedWorkStore.subscribe(({ works }) => {
    if (!(key in works)) callback();
  });
}

/** Calls back with the path of each file whose unsaved work has changed, or has ended. */
export function onUnsavedWork(callback: (path: string) => void): () => void {
  return useUnsavedWorkStore.subscribe(({ works }, { works: before }) => {
    for (const path of Object.keys({ ...before, ...works })) if (works[path] !== before[path]) callback(path);
  });
}

/** Whether any of the files with unsaved work is one of those that `find` gives. */
export function useHasUnsaved(find: (paths: string[]) => string[]): boolean {
  return useUnsavedWorkStore(({ works }) => find(Object.keys(works)).length > 0);
}

export function useHasUnsavedWork(path: string): boolean {
  return useUnsavedWorkStore(({ works }) => normalizedFsPath(path) in works);
}
