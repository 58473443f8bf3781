import { ChevronDown, Folder, FolderOpen, FolderPlus, X } from "lucide-react";
import { useEffect, useState } from "react";
import { baseName } from "../../../../shared/fileNames.ts";
import { isAutoCreatedScratchWorkspace } from "../../../../shared/workspacePaths.ts";
import { folderLabel } from "../../../conversations/workspace/folderLabel.ts";
import { openDialog } from "../../../shell/desktopBridge/dialogs.ts";
import { homeDir } from "../../../shell/desktopBridge/paths.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import { showFailure } from "../../../shell/toasts/showFailure.ts";
import { IconButton } from "../../../shell/ui/IconButton.tsx";
import { Menu, MenuChoice, MenuItem, MenuLabel, MenuSeparator } from "../../../shell/ui/Menu.tsx";
import { openCreateProjectDialog } from "../../chatDialogs.ts";
import { settingsBarButton } from "./settingsBarButton.ts";

const log = createLogger("folder");

const MAX_RECENT = 5;

interface FolderSelectorProps {
  currentPath: string | null;
  /** The folder that was used last comes first. */
  recentPaths: readonly string[];
  onSelect: (path: string) => void;
  onClear: () => void;
}

/** Shows the folder that the agent works in, and lets the user choose another. */
export function FolderSelector({ currentPath, recentPaths, onSelect, onClear }: FolderSelectorProps) {
  const { t } = useI18n();
  const texts = t.folder;
  const defaultFolder = useDefaultWorkspace();
  const recent = recentPaths.slice(0, MAX_RECENT);

  const pick = async () => {
    try {
      const path = await openDialog({ directory: true, title: texts.selectWorkspaceFolder });
      if (path) onSelect(path);
    } catch (error) {
      log.warn("Failed to open folder dialog:", error);
      showFailure(t.chatExtras.composer.dialogFailed, error);
    }
  };

  const isTemporary = currentPath !== null && isAutoCreatedScratchWorkspace(currentPath);
  const name = currentPath ? folderLabel(currentPath) : texts.loadFolder;
  const Icon = currentPath ? FolderOpen : Folder;
  return (
    <div className="flex min-w-0 shrink-4 items-center">
      <Menu
        side="top"
        className="w-68"
        trigger={
          <button
            type="button"
            title={currentPath ?? undefined}
            aria-label={name}
            className={settingsBarButton}
          >
            <Icon size={14} className="shrink-0 text-muted" />
            <span className="max-w-30 truncate @max-[530px]:hidden">{name}</span>
            <ChevronDown size={13} className="shrink-0 text-faint @max-[530px]:hidden" />
          </button>
        }
      >
        {defaultFolder && (
          <>
            <MenuLabel>
              {texts.defaultWorkspace}
              <span className="block truncate" title={defaultFolder}>
                {defaultFolder}
              </span>
            </MenuLabel>
            <MenuSeparator />
          </>
        )}
        {recent.length > 0 && (
          <>
            <MenuChoice
              value={currentPath ?? ""}
              onChange={onSelect}
              options={recent.map((path) => ({
                value: path,
                label: baseName(path),
                title: path,
                icon: <Folder size={14} className="shrink-0 text-muted" />,
              }))}
            />
            <MenuSeparator />
          </>
        )}
        <MenuItem
          icon={<FolderPlus size={14} className="text-muted" />}
          onSelect={() => openCreateProjectDialog({ presetMode: "scratch" })}
        >
          {texts.newWorkspace}
        </MenuItem>
        <MenuItem icon={<FolderOpen size={14} className="text-muted" />} onSelect={() => void pick()}>
          {recent.length > 0 ? texts.selectOtherFolder : `${texts.selectFolder}...`}
        </MenuItem>
      </Menu>
      {currentPath && !isTemporary && (
        <IconButton
          label={texts.clearWorkspace}
          size="icon-xs"
          className="-ml-1 @max-[260px]:hidden"
          onClick={onClear}
        >
          <X size={13} />
        </IconButton>
      )}
    </div>
  );
}

/** The folder in which the program makes a subfolder for each conversation that has no folder of its own. */
function useDefaultWorkspace(): string | undefined {
  const [folder, setFolder] = useState<string>();
  useEffect(() => {
    homeDir().then(
      (home) => setFolder(`${home}/.tavo/workspace`),
      () => {},
    );
  }, []);
  return folder;
}
