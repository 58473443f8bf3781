import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from "react";
import { type NodeApi, Tree, type TreeApi } from "react-arborist";
import { foldText } from "../../../shared/foldText.ts";
import type { DirectoryEntry } from "../../shell/desktopBridge/fileSystem.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { ContextMenu } from "../../shell/ui/ContextMenu.tsx";
import { buildContextMenuItems, type EntryActions } from "./buildContextMenuItems.ts";
import { useElementSize } from "./useElementSize.ts";
import type { WorkspaceTreeNode } from "./WorkspaceTreeDataAdapter.ts";
import { ROW_HEIGHT, RowSurroundingsContext, WorkspaceTreeRow } from "./WorkspaceTreeRow.tsx";

const INDENTATION = 18;
const ROWS_BEYOND_VIEW = 10;
const END_PADDING = 4;

interface WorkspaceTreeViewProps extends EntryActions {
  label: string;
  data: readonly WorkspaceTreeNode[];
  /** The folders that must be open. */
  expandedPaths: readonly string[];
  selectedPath?: string;
  searchTerm: string;
  /** A message that is shown in place of the tree. */
  error?: string;
  /** The user has opened or closed a folder. */
  onToggle: (path: string) => void;
}

/** The tree itself; only the rows in view are drawn. */
export function WorkspaceTreeView({
  label,
  data,
  expandedPaths,
  selectedPath,
  searchTerm,
  error,
  onToggle,
  ...actions
}: WorkspaceTreeViewProps) {
  const texts = useTexts(panelTexts);
  const { attach, width, height } = useElementSize();
  const tree = useRef<TreeApi<WorkspaceTreeNode>>(null);
  const [menu, setMenu] = useState<{ x: number; y: number; entry: DirectoryEntry }>();
  const reportToggle = useOpenState(tree, data, expandedPaths, height > 0, onToggle);

  const openMenu = (event: MouseEvent, node: NodeApi<WorkspaceTreeNode>) => {
    event.preventDefault();
    event.stopPropagation();
    tree.current?.select(node);
    setMenu({ x: event.clientX, y: event.clientY, entry: node.data });
  };
  // Makes Enter open a file or folder. The tree component itself has Space for that, and takes Enter for renaming.
  const activateByEnter = ({ key }: KeyboardEvent) => {
    const focused = tree.current?.focusedNode;
    if (key !== "Enter" || !focused) return;
    focused.select();
    focused.activate();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the tree inside has the focus and its role
    <div ref={attach} className="min-h-0 flex-1 overflow-hidden" onKeyDown={activateByEnter}>
      {error ? (
        <p role="alert" className="select-text break-words p-3 text-danger text-note">
          {error}
        </p>
      ) : (
        height > 0 && (
          <RowSurroundingsContext value={{ width, onContextMenu: openMenu }}>
            <Tree<WorkspaceTreeNode>
              ref={tree}
              aria-label={label}
              data={data}
              width={width}
              height={height}
              rowHeight={ROW_HEIGHT}
              indent={INDENTATION}
              overscanCount={ROWS_BEYOND_VIEW}
              padding={END_PADDING}
              openByDefault={false}
              initialOpenState={Object.fromEntries(expandedPaths.map((path) => [path, true]))}
              selection={selectedPath}
              searchTerm={searchTerm}
              searchMatch={({ data }, term) => matchesFilter(data, term)}
              disableMultiSelection
              disableDrag
              disableDrop
              disableEdit
              className="overlay-scroll"
              onToggle={reportToggle}
              onActivate={(node) =>
                node.data.isDirectory ? node.toggle() : actions.onActivateFile(node.data.path)
              }
            >
              {WorkspaceTreeRow}
            </Tree>
          </RowSurroundingsContext>
        )
      )}
      {menu && (
        <ContextMenu
          x={menu.x}
          y={menu.y}
          items={buildContextMenuItems(menu.entry, texts, actions)}
          onClose={() => setMenu(undefined)}
        />
      )}
    </div>
  );
}

/**
 * Whether an entry passes the filter. A folder that was not listed yet passes, since what it holds may match. The
 * folders above a match are kept by the tree component.
 */
function matchesFilter({ name, children }: WorkspaceTreeNode, term: string): boolean {
  return children?.length === 0 || foldText(name).includes(foldText(term));
}

export function holdsMatch(node: WorkspaceTreeNode, term: string): boolean {
  return matchesFilter(node, term) || (node.children ?? []).some((child) => holdsMatch(child, term));
}

/** Keeps the tree's open folders as `expandedPaths` says. `onToggle` hears only of those that the user toggles. */
function useOpenState(
  tree: { current: TreeApi<WorkspaceTreeNode> | null },
  data: readonly WorkspaceTreeNode[],
  expandedPaths: readonly string[],
  isDrawn: boolean,
  onToggle: (path: string) => void,
) {
  const ownToggles = useRef(new Set<string>());
  const lastPaths = useRef<readonly string[]>(expandedPaths);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new data can bring the folders that are to be open
  useEffect(() => {
    const api = tree.current;
    if (!api) return;
    const setOpen = (path: string, open: boolean) => {
      if (api.isOpen(path) === open) return;
      ownToggles.current.add(path);
      if (open) api.open(path);
      else api.close(path);
    };
    for (const path of lastPaths.current) if (!expandedPaths.includes(path)) setOpen(path, false);
    for (const path of expandedPaths) setOpen(path, true);
    lastPaths.current = expandedPaths;
  }, [tree, data, expandedPaths, isDrawn]);
  return (path: string) => {
    if (!ownToggles.current.delete(path)) onToggle(path);
  };
}
