import { useRef, useState } from "react";
import {
  type FileWorkbenchTab,
  MIN_PROJECT_TREE_WIDTH,
  type ProjectExplorerState,
} from "../../../shared/browserPanel.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { useStableList } from "../../messages/group/useStableList.ts";

const unknown: ProjectExplorerState = {
  expandedDirectoryPaths: [],
  filterQuery: "",
  treeWidth: MIN_PROJECT_TREE_WIDTH,
};

/** The tab's own state, which the host keeps. What the user changes is drawn at once, before the host has answered. */
export function useExplorerState(tab: FileWorkbenchTab) {
  const [ahead, setAhead] = useState<Partial<ProjectExplorerState>>({});
  const merged = { ...unknown, ...tab.explorerState, ...ahead };
  // With every change of the workbench the host sends this list anew, even if it holds the same folders.
  const state = { ...merged, expandedDirectoryPaths: useStableList(merged.expandedDirectoryPaths) };
  const latest = useRef(state);
  latest.current = state;
  const unanswered = useRef(0);

  /** Give a function if the change builds on the last state: two clicks may come before the first is drawn. */
  const update = (
    change: Partial<ProjectExplorerState> | ((last: ProjectExplorerState) => Partial<ProjectExplorerState>),
  ) => {
    const changed = typeof change === "function" ? change(latest.current) : change;
    latest.current = { ...latest.current, ...changed };
    setAhead((before) => ({ ...before, ...changed }));
    unanswered.current++;
    command(({ updateProjectExplorer }) =>
      updateProjectExplorer(tab.id, changed).finally(() => {
        if (--unanswered.current === 0) setAhead({});
      }),
    );
  };
  return { state, update };
}
