import { Copy, ExternalLink, Eye, FolderOpen, RefreshCw } from "lucide-react";
import type { DirectoryEntry } from "../../shell/desktopBridge/fileSystem.ts";
import type { panelTexts } from "../../shell/i18n/texts/panel.ts";

type Labels = Pick<
  (typeof panelTexts)["zh-CN"],
  | "openCurrentDirectory"
  | "refreshDirectory"
  | "copyFolderPath"
  | "copyPath"
  | "copyItemName"
  | "openPreview"
  | "openWithDefaultApp"
  | "showInFinder"
>;

export interface EntryActions {
  onActivateFile: (path: string) => void;
  onOpenWithDefaultApp: (path: string) => void;
  /** Shows a file in its folder. If the entry is a folder, opens it. */
  onReveal: (entry: DirectoryEntry) => void;
  onRefreshDirectory: (path: string) => void;
}

export function buildContextMenuItems(entry: DirectoryEntry, labels: Labels, actions: EntryActions) {
  const { name, path } = entry;
  const copy = (label: string, text: string, separatorBefore = false) => ({
    label,
    icon: Copy,
    separatorBefore,
    onClick: () => void navigator.clipboard.writeText(text).catch(() => {}),
  });
  if (entry.isDirectory) {
    return [
      { label: labels.openCurrentDirectory, icon: FolderOpen, onClick: () => actions.onReveal(entry) },
      { label: labels.refreshDirectory, icon: RefreshCw, onClick: () => actions.onRefreshDirectory(path) },
      copy(labels.copyFolderPath, path, true),
      copy(labels.copyItemName, name),
    ];
  }
  return [
    { label: labels.openPreview, icon: Eye, onClick: () => actions.onActivateFile(path) },
    {
      label: labels.openWithDefaultApp,
      icon: ExternalLink,
      onClick: () => actions.onOpenWithDefaultApp(path),
    },
    { label: labels.showInFinder, icon: FolderOpen, onClick: () => actions.onReveal(entry) },
    copy(labels.copyPath, path, true),
    copy(labels.copyItemName, name),
  ];
}
