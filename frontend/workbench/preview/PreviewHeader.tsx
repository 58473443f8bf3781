/*
 * Draws the bar above a previewed file: the way to the file, a place for the viewer's buttons, a
 * menu, and the tools that the caller hands in. The path is cut into crumbs by
 * `buildWorkspaceBreadcrumbs`; a click on a folder goes out through `onOpenFolder`, while the menu
 * acts on the file path directly. A picture given as an address has no path, so its header holds
 * only a title and the caller's tools.
 */
import { ChevronRight, Copy, Ellipsis, ExternalLink, FolderOpen } from "lucide-react";
import { Fragment, type ReactNode, type Ref } from "react";
import { attachmentName } from "../../../shared/attachmentName.ts";
import { folderLabel } from "../../conversations/workspace/folderLabel.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { Menu, MenuItem } from "../../shell/ui/Menu.tsx";
import { useCopy } from "../../shell/ui/useCopy.ts";
import { buildWorkspaceBreadcrumbs } from "../paths/breadcrumbs.ts";
import { handleOpenWithDefaultApp, handleRevealInFolder } from "./openOutside.ts";
import { isPictureAddress } from "./rendererType.ts";

/** Only the last folders of a long path are shown. */
const MOST_FOLDERS = 3;

interface PreviewHeaderProps {
  filePath: string;
  /**
   * With null there is no workspace from which the path could begin.
   */
  workspaceRoot: string | null;
  onOpenFolder: (directoryPath: string) => void;
  /** The element into which the viewer puts its own buttons. */
  actions: Ref<HTMLSpanElement>;
  headerTools?: ReactNode;
}

/**
 * For a picture address the `actions` element is never rendered, so the ref receives no element
 * and a viewer has nowhere to put buttons.
 */
export function PreviewHeader({
  filePath,
  workspaceRoot,
  onOpenFolder,
  actions,
  headerTools,
}: PreviewHeaderProps) {
  const { t } = useI18n();
  if (isPictureAddress(filePath)) {
    return (
      <header className="workbench-header">
        <h2 className="min-w-0 flex-1 truncate text-list">{t.shellExtras.panel.imagePreview}</h2>
        {headerTools}
      </header>
    );
  }
  return (
    <header className="workbench-header">
      <Breadcrumb filePath={filePath} workspaceRoot={workspaceRoot} onOpenFolder={onOpenFolder} />
      <span ref={actions} className="flex shrink-0 items-center gap-1 empty:hidden" />
      <FileMenu filePath={filePath} />
      {headerTools}
    </header>
  );
}

function Breadcrumb({
  filePath,
  workspaceRoot,
  onOpenFolder,
}: Pick<PreviewHeaderProps, "filePath" | "workspaceRoot" | "onOpenFolder">) {
  const { breadcrumb } = useTexts(panelTexts);
  const attachment = attachmentName(filePath);
  // An attachment lies among the program's own data, whose folders mean nothing to the user. So only its name is shown.
  if (attachment) return <h2 className="min-w-0 flex-1 truncate text-list">{attachment}</h2>;
  const root = workspaceRoot ?? "";
  const crumbs = buildWorkspaceBreadcrumbs(filePath, root, folderLabel(root));
  // The last crumb is the file itself. It is drawn as the heading, not as a button.
  const folders = crumbs.slice(0, -1);
  // The workspace or drive counts as a folder too. With five folders this is 2: an ellipsis
  // appears, followed by the last three. With three or fewer it is zero or negative, and the whole
  // way is shown.
  const hidden = folders.length - MOST_FOLDERS;
  return (
    <nav aria-label={breadcrumb} title={filePath} className="preview-breadcrumb">
      {hidden > 0 && <span className="text-faint">…</span>}
      {folders.slice(-MOST_FOLDERS).map(({ label, path }) => (
        <Fragment key={path}>
          <button type="button" title={path} onClick={() => onOpenFolder(path)}>
            {label}
          </button>
          <ChevronRight size={13} className="shrink-0 text-faint" />
        </Fragment>
      ))}
      <h2 aria-current="page">{crumbs.at(-1)?.label}</h2>
    </nav>
  );
}

/**
 * The items open the file in its default program, show it in its folder, or copy its path. All of
 * them use the full `filePath`, even where the breadcrumb shows a shortened way.
 */
function FileMenu({ filePath }: { filePath: string }) {
  const { menu, openWithDefaultApp, showInFinder, copyPath } = useTexts(panelTexts);
  const { copied, copy } = useCopy();
  return (
    <Menu
      align="end"
      trigger={
        <IconButton label={menu} size="icon-xs">
          <Ellipsis size={16} />
        </IconButton>
      }
    >
      <MenuItem icon={<ExternalLink size={14} />} onSelect={() => handleOpenWithDefaultApp(filePath)}>
        {openWithDefaultApp}
      </MenuItem>
      <MenuItem icon={<FolderOpen size={14} />} onSelect={() => handleRevealInFolder(filePath)}>
        {showInFinder}
      </MenuItem>
      <MenuItem
        icon={<Copy size={14} />}
        copied={copied}
        onSelect={(event) => {
          // Cancels what the menu does by default after a selection. The other two items leave
          // that in place, but this one has a `copied` state to show.
          event.preventDefault();
          copy(filePath);
        }}
      >
        {copyPath}
      </MenuItem>
    </Menu>
  );
}
