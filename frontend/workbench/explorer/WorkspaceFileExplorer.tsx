import { FileSearch } from "lucide-react";
import { useState } from "react";
import type { FileWorkbenchTab } from "../../../shared/browserPanel.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { withFolderOpen } from "../paths/withFolderOpen.ts";
import { DirectoryListings } from "./DirectoryListings.ts";
import { FileTree } from "./FileTree.tsx";
import { TreeVisibilityToggle } from "./TreeVisibilityToggle.tsx";
import { useElementSize } from "./useElementSize.ts";
import { useExplorerState } from "./useExplorerState.ts";

/** In pixels. A narrower explorer shows the tree or a file, not both. */
const MIN_WIDTH_FOR_BOTH = 540;

const readPreview = () => import("../preview/PreviewPanel.tsx");

/** A folder's files as a tree, with a preview of the selected one. `tab` is an explorer tab. */
export default function WorkspaceFileExplorer({ tab }: { tab: FileWorkbenchTab }) {
  const { t } = useI18n();
  const { explorer } = useTexts(workbenchTexts);
  const rootPath = tab.filePath;
  const { state, update } = useExplorerState(tab);
  const { selectedFilePath } = state;
  const [listings] = useState(() => new DirectoryListings());
  const { attach, width } = useElementSize();

  const fitsBoth = width >= MIN_WIDTH_FOR_BOTH;
  // Whether the user wants to see the tree. Until he has chosen, it is hidden when a file needs the room.
  const [chosenVisibility, setChosenVisibility] = useState<boolean>();
  const isTreeShown = chosenVisibility ?? (fitsBoth || !selectedFilePath);
  const isPreviewShown = fitsBoth || !isTreeShown;

  const select = (path: string) => {
    update({ selectedFilePath: path });
    if (!fitsBoth) setChosenVisibility(undefined);
  };
  const openFolder = (path: string) => {
    update((last) => ({
      selectedFilePath: "",
      expandedDirectoryPaths: withFolderOpen(last.expandedDirectoryPaths, rootPath, path),
    }));
    setChosenVisibility(undefined);
  };

  const toggle = (
    <TreeVisibilityToggle
      collapsed={!isTreeShown}
      showLabel={explorer.showTree}
      hideLabel={explorer.hideTree}
      onToggle={() => setChosenVisibility(!isTreeShown)}
    />
  );
  return (
    <div ref={attach} className="flex min-h-0 flex-1">
      {isPreviewShown &&
        (selectedFilePath ? (
          <FeatureView
            load={readPreview}
            props={{
              previewFilePath: selectedFilePath,
              workspaceRoot: rootPath,
              onOpenFolder: openFolder,
              headerTools: toggle,
            }}
          />
        ) : (
          <section className="flex min-w-0 flex-1 flex-col">
            <header className="workbench-header justify-end">{toggle}</header>
            <EmptyState
              className="flex-1"
              icon={<FileSearch size={26} strokeWidth={1.5} />}
              title={t.shellExtras.panel.selectFileToPreview}
            />
          </section>
        ))}
      {isTreeShown && width > 0 && (
        <FileTree
          rootPath={rootPath}
          listings={listings}
          state={state}
          update={update}
          onSelect={select}
          isAlone={!isPreviewShown}
          headerTools={!isPreviewShown && selectedFilePath && toggle}
        />
      )}
    </div>
  );
}
