/*
 * Draws the body of the panel when there is no tab to show. Each row is a button that sends one
 * request through `command`. Opening the browser needs a conversation and opening the files needs
 * a workspace root. The side chat is offered without either check.
 */
import { FolderOpen, Globe, type LucideIcon, MessageSquareText } from "lucide-react";
import { command } from "../../browser/panel/panelCommands.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";
import { createAuxChatTab } from "../sideChat/createAuxChatTab.ts";
import { useWorkspaceRoot } from "./useWorkspaceRoot.ts";

/** What a workbench without tabs offers: a side chat, the project's files and the browser. */
export function WorkbenchLauncher() {
  const { t } = useI18n();
  const { workbench } = useTexts(workbenchTexts);
  // Without a root the row for the project's files is disabled, and its hint says that there is no
  // workspace directory.
  const root = useWorkspaceRoot();
  // The inner `openBrowser` comes from the argument of the `command` callback and hides this
  // handler's name, so the call below is not a recursion.
  const openBrowser = () =>
    command(async ({ openBrowser, activeConversationId }) => {
      // The browser is opened for a certain conversation, so without an active one the click does
      // nothing.
      if (activeConversationId) await openBrowser(activeConversationId);
    });
  return (
    <div className="grid min-h-0 flex-1 place-items-center overflow-auto p-6">
      <div className="flex w-full max-w-100 flex-col gap-2">
        <h2 className="text-center font-medium text-h3">{workbench.launcherTitle}</h2>
        <p className="mb-4 text-balance text-center text-muted text-note">{workbench.launcherSubtitle}</p>
        <Row
          icon={MessageSquareText}
          label={workbench.auxChatTitle}
          hint={workbench.auxChatHint}
          onClick={() => command(createAuxChatTab)}
        />
        <Row
          icon={FolderOpen}
          label={workbench.projectFiles}
          hint={root ? workbench.projectFilesHint : t.shellExtras.panel.noWorkspaceDirectory}
          disabled={!root}
          onClick={() => root && command(({ openFileExplorer }) => openFileExplorer(root))}
        />
        <Row icon={Globe} label={workbench.browser} hint={workbench.browserHint} onClick={openBrowser} />
      </div>
    </div>
  );
}

interface RowProps {
  /**
   * The component itself, not a finished element, so that `Row` sets the same size and stroke for
   * all icons.
   */
  icon: LucideIcon;
  label: string;
  hint: string;
  disabled?: boolean;
  onClick: () => void;
}

function Row({ icon: Icon, label, hint, disabled, onClick }: RowProps) {
  return (
    <button type="button" disabled={disabled} className="workbench-launch" onClick={onClick}>
      <Icon size={20} strokeWidth={1.6} />
      <span className="min-w-0">
        <span className="block font-medium text-body">{label}</span>
        <span className="block text-muted text-note">{hint}</span>
      </span>
    </button>
  );
}
