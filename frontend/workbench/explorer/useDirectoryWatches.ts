import { useEffect, useRef } from "react";
import { watch } from "../../shell/desktopBridge/fileSystem.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { WorkspaceDirectoryRefreshCoordinator } from "../paths/WorkspaceDirectoryRefreshCoordinator.ts";
import { WorkspaceDirectoryWatchRegistry } from "../paths/WorkspaceDirectoryWatchRegistry.ts";
import type { DirectoryListings } from "./DirectoryListings.ts";

const log = createLogger("explorer");

/** Watches a root folder and its open folders, and has their listings read again when something changes on disk. */
export function useDirectoryWatches(
  listings: DirectoryListings,
  rootPath: string,
  expandedPaths: readonly string[],
): void {
  const registry = useRef<WorkspaceDirectoryWatchRegistry>(undefined);
  useEffect(() => {
    const listed = () => listings.getSnapshot().entries;
    const coordinator = new WorkspaceDirectoryRefreshCoordinator(
      rootPath,
      () => listed().keys(),
      (path) => void listings.refreshDirectory(path),
    );
    const watches = new WorkspaceDirectoryWatchRegistry(
      (event) => coordinator.notify(event),
      (error) => log.warn("A folder cannot be watched", error),
      undefined,
      async (path, onChange) => {
        const end = await watch(path, onChange);
        // A file that was added between the listing and the watch would be missed, so the folder is read again.
        if (listed().has(path)) void listings.refreshDirectory(path);
        return end;
      },
    );
    registry.current = watches;
    // Not every disk reports its changes, so the listing is also read again when the user returns to the window.
    const catchUp = () => coordinator.reconcileVisible();
    addEventListener("focus", catchUp);
    return () => {
      removeEventListener("focus", catchUp);
      watches.dispose();
      coordinator.dispose();
    };
  }, [listings, rootPath]);
  useEffect(() => registry.current?.reconcile(rootPath, expandedPaths), [rootPath, expandedPaths]);
}
