/*
 * Draws the row of tabs with the buttons to scroll, add, maximise and collapse. The tabs come from
 * the props, while the state of their web pages is read from the browser panel store and matched
 * by id. The extra tab, if there is one, is put among the finished tabs at its own place. Clicks
 * go to the host through `command`, or to the callbacks of the parent.
 */
import { ChevronLeft, ChevronRight, Maximize2, Minimize2, PanelRightClose, Plus } from "lucide-react";
import { type MouseEvent, type ReactNode, useRef } from "react";
import { attachmentName } from "../../../shared/attachmentName.ts";
import type { BrowserTabState, WorkbenchTab } from "../../../shared/browserPanel.ts";
import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { tabTitle } from "../../browser/panel/tabLabels.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { closeTab } from "./closeTab.ts";
import { RailTab } from "./RailTab.tsx";
import { shownFileOf } from "./shownFileOf.ts";
import { TabIcon } from "./TabIcon.tsx";
import { useStripOverflow } from "./useStripOverflow.ts";

/** A tab that the host does not know: a subagent's run or a picture from the chat. */
export interface ExtraTab {
  /**
   * Serves as React key beside the workbench tabs, so it must differ from all their ids.
   */
  id: string;
  title: string;
  icon: ReactNode;
  active: boolean;
  /** Its place among the workbench's tabs. */
  insertIndex: number;
  onActivate: () => void;
  onClose: () => void;
}

interface WorkbenchTabBarProps {
  /** In the order in which they are shown. */
  tabs: readonly WorkbenchTab[];
  /**
   * Null if no workbench tab is shown, as while the extra tab is active. Then no workbench tab is
   * marked.
   */
  activeTabId: string | null;
  /**
   * Handed on to the menu for adding a tab; null without a workspace.
   */
  workspacePath: string | null;
  onCollapse: () => void;
  isExpanded: boolean;
  onToggleExpanded: () => void;
  /** Called before a workbench tab is activated. */
  onActivateWorkbenchTab: () => void;
  extraTab?: ExtraTab;
}

export function WorkbenchTabBar({
  tabs,
  activeTabId,
  workspacePath,
  onCollapse,
  isExpanded,
  onToggleExpanded,
  onActivateWorkbenchTab,
  extraTab,
}: WorkbenchTabBarProps) {
  const { workbench } = useTexts(workbenchTexts);
  const browserTabs = useBrowserPanelStore(({ snapshot }) => snapshot.tabs);
  const strip = useRef<HTMLDivElement>(null);
  // The extra tab counts too, since it takes up room in the same strip.
  const { before, after, scrollBack, scrollOn } = useStripOverflow(strip, tabs.length + (extraTab ? 1 : 0));
  const activeTab = tabs.find(({ id }) => id === activeTabId);
  // The label names what would be maximised. The name is put in lower case because it stands
  // inside a sentence.
  const maximize = format(isExpanded ? workbench.exitMaximize : workbench.maximize, {
    surface: workbench[surfaceOf(activeTab)].toLowerCase(),
  });
  // The button that maximises is for a web page or a file. A tree of files or a side chat would gain nothing by it.
  const canMaximize = activeTab && (activeTab.type === "browser" || shownFileOf(activeTab));

  // A web page's title comes from its browser state. A file goes by `attachmentName`, and where
  // that gives nothing, by the tab's own title.
  const rail = tabs.map((tab) => {
    const browserTab = browserTabOf(tab, browserTabs);
    return (
      <RailTab
        key={tab.id}
        title={browserTab ? tabTitle(browserTab) : (attachmentName(shownFileOf(tab) ?? "") ?? tab.title)}
        icon={<TabIcon tab={tab} browserTab={browserTab} />}
        isActive={tab.id === activeTabId}
        tab={tab}
        isUnloaded={browserTab?.discarded}
        onActivate={() => {
          // Comes first so that the extra tab gives way even if this workbench tab is already the
          // active one. In that case the active id does not change, and nothing that waits for a
          // change of it would run.
          onActivateWorkbenchTab();
          command(({ activateWorkbenchTab }) => activateWorkbenchTab(tab.id));
        }}
        onClose={() => void closeTab(tab)}
      />
    );
  });
  if (extraTab) {
    const { id, title, icon, active, insertIndex, onActivate, onClose } = extraTab;
    // Keeps the place within the row, as workbench tabs may have been closed meanwhile: with 3
    // tabs, an index of 5 becomes 3, which is the end, and -1 becomes 0.
    const place = Math.min(tabs.length, Math.max(0, insertIndex));
    // No `tab` is passed, so this tab never shows the mark for unsaved work.
    rail.splice(place, 0, <RailTab key={id} isActive={active} {...{ title, icon, onActivate, onClose }} />);
  }

  const openAddMenu = ({ currentTarget }: MouseEvent) => {
    // The menu opens at the button's lower left corner, in coordinates of the viewport.
    const { left, bottom } = currentTarget.getBoundingClientRect();
    command(({ showAddTabMenu }) => showAddTabMenu(left, bottom, workspacePath));
  };

  return (
    <div className="workbench-rail">
      {before && (
        <IconButton label={workbench.scrollLeft} size="icon-xs" onClick={scrollBack}>
          <ChevronLeft size={15} />
        </IconButton>
      )}
      {rail.length > 0 && (
        <div ref={strip} role="tablist" aria-label={workbench.tabsAriaLabel} className="workbench-tabs">
          {rail}
        </div>
      )}
      {after && (
        <IconButton label={workbench.scrollRight} size="icon-xs" onClick={scrollOn}>
          <ChevronRight size={15} />
        </IconButton>
      )}
      <IconButton label={workbench.addTab} size="icon-xs" className="mr-auto" onClick={openAddMenu}>
        <Plus size={16} />
      </IconButton>
      {(canMaximize || isExpanded) && (
        <IconButton label={maximize} onClick={onToggleExpanded}>
          {isExpanded ? <Minimize2 size={15} /> : <Maximize2 size={15} />}
        </IconButton>
      )}
      <IconButton label={workbench.collapsePanel} onClick={onCollapse}>
        <PanelRightClose size={16} />
      </IconButton>
    </div>
  );
}

/**
 * The two lists are linked by `browserTabId`, not by the tab's own id. The result is undefined for
 * other tabs and for a page whose state is not in the list.
 */
function browserTabOf(tab: WorkbenchTab, browserTabs: readonly BrowserTabState[]) {
  return tab.type === "browser" ? browserTabs.find(({ id }) => id === tab.browserTabId) : undefined;
}

/** The key under which `workbenchTexts` names what the tab shows. */
function surfaceOf(tab: WorkbenchTab | undefined) {
  // Without a tab the result is "files", so the label can be built even when no button shows it.
  if (tab?.type === "browser") return "browser";
  return tab?.type === "aux" ? "auxChatTitle" : "files";
}
