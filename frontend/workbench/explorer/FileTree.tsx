import { FolderOpen, Search } from "lucide-react";
import { type ReactNode, useDeferredValue, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import {
  MAX_PROJECT_TREE_WIDTH,
  MIN_PROJECT_TREE_WIDTH,
  type ProjectExplorerState,
} from "../../../shared/browserPanel.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { openPath, revealItemInDir } from "../../shell/desktopBridge/shell.ts";
import { format, getTexts, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import type { EntryActions } from "./buildContextMenuItems.ts";
import {
  type DirectoryListings,
  MAX_DIRECTORY_ENTRIES,
  MOST_SEARCHED_DIRECTORIES,
} from "./DirectoryListings.ts";
import { useDirectoryWatches } from "./useDirectoryWatches.ts";
import type { useExplorerState } from "./useExplorerState.ts";
import { useTreeResize } from "./useTreeResize.ts";
import { WorkspaceTreeDataAdapter } from "./WorkspaceTreeDataAdapter.ts";
import { holdsMatch, WorkspaceTreeView } from "./WorkspaceTreeView.tsx";

const MAX_FILTER_LENGTH = 160;

interface FileTreeProps {
  rootPath: string;
  listings: DirectoryListings;
  state: ProjectExplorerState;
  update: ReturnType<typeof useExplorerState>["update"];
  onSelect: (path: string) => void;
  /** No file is shown beside the tree, so it takes the whole width. */
  isAlone: boolean;
  /** Buttons that stand beside the filter field. */
  headerTools?: ReactNode;
}

export function FileTree({
  rootPath,
  listings,
  state,
  update,
  onSelect,
  isAlone,
  headerTools,
}: FileTreeProps) {
  const { t } = useI18n();
  const { explorer, workbench } = useTexts(workbenchTexts);
  const { selectedFilePath, expandedDirectoryPaths, filterQuery } = state;
  // Deferred, so that a large listing does not hold up what the user types into the filter field.
  const { entries, truncated, loading, failures } = useDeferredValue(
    useSyncExternalStore(listings.subscribe, listings.getSnapshot),
  );
  const { width, handle } = useTreeResize(state.treeWidth, (treeWidth) => update({ treeWidth }));
  useDirectoryWatches(listings, rootPath, expandedDirectoryPaths);
  useEffect(() => {
    void listings.loadDirectory(rootPath);
    // Each open folder is listed by itself: one that no longer exists must not keep the others from being shown.
    for (const path of expandedDirectoryPaths) void listings.loadDirectory(path);
  }, [listings, rootPath, expandedDirectoryPaths]);

  const filter = filterQuery.trim();
  const isFiltered = filter !== "";
  const isSearchedPartly = useSearch(listings, rootPath, isFiltered);
  const rootEntries = entries.get(rootPath);
  // Only a failure of the root replaces the tree. If another folder cannot be listed, the rest stays usable.
  const error = failures.get(rootPath);
  const data = useMemo(
    () =>
      WorkspaceTreeDataAdapter.build(
        rootEntries ?? [],
        entries,
        loading,
        new Set(expandedDirectoryPaths),
        isFiltered,
      ),
    [rootEntries, entries, loading, expandedDirectoryPaths, isFiltered],
  );
  const hasRows = data.some((node) => holdsMatch(node, filter));
  const overfull = [rootPath, ...expandedDirectoryPaths].find((path) => truncated.has(path));

  const setExpanded = (path: string, expanded: boolean) =>
    update((last) => {
      const others = last.expandedDirectoryPaths.filter((each) => each !== path);
      return { expandedDirectoryPaths: expanded ? [...others, path] : others };
    });
  const list = async (path: string, force = false) => {
    if ((await listings.loadDirectory(path, force)) === "loaded") return true;
    showFailure(explorer.listingFailed, listings.getSnapshot().failures.get(path));
    return false;
  };
  const onToggle = (path: string) => {
    const isExpanded = expandedDirectoryPaths.includes(path);
    // While a filter is set, the tree shows every listed folder as open, so there is nothing left to open.
    if (isFiltered && !isExpanded && entries.has(path)) return;
    setExpanded(path, !isExpanded);
    if (!isExpanded) void list(path).then((isListed) => isListed || setExpanded(path, false));
  };

  return (
    <section
      aria-label={workbench.projectFiles}
      className={isAlone ? "workbench-tree flex-1" : "workbench-tree border-border border-l"}
      style={isAlone ? undefined : { width }}
    >
      {!isAlone && (
        <hr
          aria-label={explorer.resizeTree}
          aria-orientation="vertical"
          aria-valuenow={width}
          aria-valuemin={MIN_PROJECT_TREE_WIDTH}
          aria-valuemax={MAX_PROJECT_TREE_WIDTH}
          tabIndex={0}
          className="workbench-tree-handle"
          {...handle}
        />
      )}
      <header className="workbench-header">
        <label className="workbench-filter">
          <Search size={14} />
          <input
            aria-label={t.shellExtras.panel.filterFilesPlaceholder}
            placeholder={t.shellExtras.panel.filterFilesPlaceholder}
            spellCheck={false}
            maxLength={MAX_FILTER_LENGTH}
            value={filterQuery}
            onChange={({ target }) => update({ filterQuery: target.value })}
            onKeyDown={({ key }) => key === "Escape" && update({ filterQuery: "" })}
          />
        </label>
        {headerTools}
      </header>
      {error || hasRows ? (
        <WorkspaceTreeView
          label={baseName(rootPath)}
          data={data}
          expandedPaths={expandedDirectoryPaths}
          selectedPath={selectedFilePath || undefined}
          searchTerm={filter}
          error={error}
          onToggle={onToggle}
          onActivateFile={onSelect}
          onRefreshDirectory={(path) => void list(path, true)}
          {...entryActions}
        />
      ) : rootEntries ? (
        <EmptyState
          className="flex-1"
          icon={<FolderOpen size={24} strokeWidth={1.5} />}
          title={rootEntries.length > 0 ? explorer.noMatch : t.shellExtras.panel.workspaceEmpty}
        />
      ) : (
        <LoadingState className="p-4" />
      )}
      {isSearchedPartly && (
        <p className="border-border border-t px-3 py-1.5 text-muted text-note">
          {format(explorer.searchedPart, { count: MOST_SEARCHED_DIRECTORIES })}
        </p>
      )}
      {overfull && (
        <p className="border-border border-t px-3 py-1.5 text-muted text-note">
          {format(explorer.truncated, { name: baseName(overfull), count: MAX_DIRECTORY_ENTRIES })}
        </p>
      )}
    </section>
  );
}

/**
 * While a filter is set, lists the folders that the user has never opened, so that the filter also finds what they
 * hold. True if there are too many to list them all.
 */
function useSearch(listings: DirectoryListings, rootPath: string, isFiltered: boolean): boolean {
  const [isPartly, setPartly] = useState(false);
  useEffect(() => {
    if (!isFiltered) return;
    const abort = new AbortController();
    listings.listBelow(rootPath, abort.signal).then((isWhole) => abort.signal.aborted || setPartly(!isWhole));
    return () => {
      abort.abort();
      setPartly(false);
    };
  }, [listings, rootPath, isFiltered]);
  return isPartly;
}

const tell = (error: unknown) => showFailure(getTexts(workbenchTexts).explorer.openFailed, error);

const entryActions: Pick<EntryActions, "onOpenWithDefaultApp" | "onReveal"> = {
  onOpenWithDefaultApp: (path) => void openPath(path).catch(tell),
  onReveal: ({ path, isDirectory }) => void (isDirectory ? openPath : revealItemInDir)(path).catch(tell),
};
