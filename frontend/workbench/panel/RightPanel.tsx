import { useEffect, useRef, useState } from "react";
import { MAX_PANEL_WIDTH, MIN_PANEL_WIDTH, type WorkbenchTab } from "../../../shared/browserPanel.ts";
import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { ChatOverlayHost } from "../../browser/overlay/ChatOverlayHost.tsx";
import { command } from "../../browser/panel/panelCommands.ts";
import { focusComposer } from "../../chat/composer/editor/useChatComposerAutoFocus.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { getRendererType } from "../preview/rendererType.ts";
import { useExtraTabStore } from "./extraTabStore.ts";
import { foldPanel } from "./folding.ts";
import { Surface } from "./Surface.tsx";
import { shownFileOf } from "./shownFileOf.ts";
import { useExtraTab } from "./useExtraTab.tsx";
import { usePanelResize } from "./usePanelResize.ts";
import { useWorkspaceRoot } from "./useWorkspaceRoot.ts";
import { WorkbenchTabBar } from "./WorkbenchTabBar.tsx";
import "./workbench.css";

const SHEET_TABS_PX = 72;

/** The workbench, a panel beside the chat. Maximised, it takes the chat's place, and the chat floats over it. */
export default function RightPanel() {
  const { workbench } = useTexts(workbenchTexts);
  const sheet = useRef<HTMLElement>(null);
  const [isMaximized, setMaximized] = useState(false);
  const { width, armed, handle } = usePanelResize(sheet, () => setMaximized(true));
  const { workbenchTabs, activeWorkbenchTabId } = useBrowserPanelStore(({ snapshot }) => snapshot);
  const workspacePath = useWorkspaceRoot();
  const extraTab = useExtraTab(workbenchTabs);
  const extra = useExtraTabStore(({ content, isActive }) => (isActive ? content : null));
  const activeTab = extra ? undefined : workbenchTabs.find(({ id }) => id === activeWorkbenchTabId);
  useEffect(() => {
    // A web page is drawn outside of `<body>`, where the panel cannot round its corners. A CSS variable of the whole
    // document does it.
    const { style } = document.documentElement;
    style.setProperty("--tavo-view-corners", "0 0 11px 11px");
    return () => void style.removeProperty("--tavo-view-corners");
  }, []);
  return (
    <aside
      ref={sheet}
      aria-label={workbench.title}
      data-covers-chat={isMaximized || undefined}
      data-armed={armed}
      className="workbench-sheet"
      style={isMaximized ? undefined : { width }}
    >
      {!isMaximized && (
        <hr
          aria-label={workbench.resize}
          aria-orientation="vertical"
          aria-valuenow={width}
          aria-valuemin={MIN_PANEL_WIDTH}
          aria-valuemax={MAX_PANEL_WIDTH}
          tabIndex={0}
          className="workbench-handle"
          {...handle}
        />
      )}
      <div className="flex min-w-0 flex-1 flex-col overflow-hidden rounded-sheet border border-border bg-surface">
        <WorkbenchTabBar
          tabs={workbenchTabs}
          activeTabId={activeTab?.id ?? null}
          workspacePath={workspacePath}
          onCollapse={() => {
            foldPanel();
            focusComposer();
          }}
          isExpanded={isMaximized}
          onToggleExpanded={() => setMaximized(!isMaximized)}
          onActivateWorkbenchTab={leaveExtraTab}
          extraTab={extraTab}
        />
        <Surface tab={activeTab} extra={extra} />
      </div>
      {/* No chat floats over a side chat, whose composer it would cover. */}
      {isMaximized && activeTab?.type !== "aux" && (
        <ChatOverlayHost target={sheet} clearance={hasSheetTabs(activeTab) ? SHEET_TABS_PX : 0} />
      )}
    </aside>
  );
}

/** Whether the tab shows a spreadsheet. The floating chat must not cover the sheets' names at its lower edge. */
function hasSheetTabs(tab: WorkbenchTab | undefined): boolean {
  return getRendererType((tab && shownFileOf(tab)) ?? "") === "xlsx";
}

/** Goes from a run or picture that was opened from the chat to the workbench's own tabs, which may be hidden. */
function leaveExtraTab(): void {
  useExtraTabStore.setState({ isActive: false });
  if (!useBrowserPanelStore.getState().snapshot.visible) command(({ show }) => show());
}
