/*
 * Picks one view for the panel's body. An opened run or picture comes first, then the launcher if
 * there is no tab, then the view for the tab's type. The views loaded by dynamic import go through
 * `FeatureView`, and files and pictures share one preview.
 */
import type { WorkbenchTab } from "../../../shared/browserPanel.ts";
import { BrowserPanel } from "../../browser/panel/BrowserPanel.tsx";
import { command } from "../../browser/panel/panelCommands.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import type { ExtraContent } from "./extraTabStore.ts";
import { navigateFromFileTab } from "./navigateFromFileTab.ts";
import { useWorkspaceRoot } from "./useWorkspaceRoot.ts";
import { WorkbenchLauncher } from "./WorkbenchLauncher.tsx";

const readPreview = () => import("../preview/PreviewPanel.tsx");
const readExplorer = () => import("../explorer/WorkspaceFileExplorer.tsx");
const readSideChat = () => import("../sideChat/AuxChatView.tsx");
const readRun = () => import("../subagents/SubagentDetailPanel.tsx");

/** What stands below the row of tabs: the content of the active one, or the launcher when there is no tab. */
export function Surface({ tab, extra }: { tab: WorkbenchTab | undefined; extra: ExtraContent | null }) {
  const workspaceRoot = useWorkspaceRoot();
  // The key is the path, so turning to another file mounts a new preview instead of handing the
  // new path to the old one.
  const preview = (previewFilePath: string) => (
    <FeatureView
      key={previewFilePath}
      load={readPreview}
      props={{
        previewFilePath,
        workspaceRoot,
        onOpenFolder: (path: string) => command(() => navigateFromFileTab(path, workspaceRoot)),
      }}
    />
  );
  if (extra) return extra.kind === "run" ? <FeatureView key="run" load={readRun} /> : preview(extra.address);
  if (!tab) return <WorkbenchLauncher />;
  if (tab.type === "browser") return <BrowserPanel />;
  if (tab.type === "aux") return <FeatureView key={tab.id} load={readSideChat} props={{ tab }} />;
  // This check must come before the preview, because the `filePath` of an explorer tab is its root
  // folder, not a file.
  if (tab.isExplorer) return <FeatureView key={tab.id} load={readExplorer} props={{ tab }} />;
  return preview(tab.filePath);
}
