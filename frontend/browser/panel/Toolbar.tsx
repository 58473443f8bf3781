/*
 * Draws the navigation buttons, the address field, the agent's status and the menu button for the
 * active tab. Clicks become commands that carry the tab's id; the buttons then follow the tab
 * state passed in as props. Without a tab the buttons are disabled, while the address field stays
 * usable.
 */
import { ArrowLeft, ArrowRight, Ellipsis, RotateCw, X } from "lucide-react";
import type { MouseEvent } from "react";
import type { BrowserAgentStatus, BrowserTabState } from "../../../shared/browserPanel.ts";
import { getFriendlyToolName } from "../../messages/tools/toolNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { AddressField } from "./AddressField.tsx";
import { command } from "./panelCommands.ts";
import { isBlank } from "./tabLabels.ts";

interface ToolbarProps {
  tab: BrowserTabState | undefined;
  agentStatus: BrowserAgentStatus;
  showMenu: boolean;
}

export function Toolbar({ tab, agentStatus, showMenu }: ToolbarProps) {
  const { panel } = useTexts(browserTexts);
  // Loading a blank tab does not count, so neither the stop button nor the progress bar appears
  // for it.
  const isLoading = tab?.isLoading && !isBlank(tab);
  // Makes a click handler for one action. The action's name is also the name of the command, so a
  // new one must exist under that name in the panel's commands.
  const onTab = (action: "back" | "forward" | "reload" | "stop") => () => {
    if (tab) command((store) => store[action](tab.id));
  };
  const openMenu = ({ currentTarget }: MouseEvent) => {
    // The menu is placed by the button's lower left corner, measured at the click because the
    // button moves with the layout.
    const { left, bottom } = currentTarget.getBoundingClientRect();
    command(({ showToolbarMenu }) => showToolbarMenu(left, bottom, tab?.id));
  };
  // The address field is keyed by the tab's id: changing tabs mounts a new one, so text typed for
  // one tab does not carry over to another.
  return (
    <div className="relative flex h-11 shrink-0 items-center gap-0.5 border-border border-b px-1.5">
      <IconButton label={panel.back} disabled={!tab?.canGoBack} onClick={onTab("back")}>
        <ArrowLeft size={16} />
      </IconButton>
      <IconButton
        label={panel.forward}
        disabled={!tab?.canGoForward}
        className="@max-[340px]:disabled:hidden"
        onClick={onTab("forward")}
      >
        <ArrowRight size={16} />
      </IconButton>
      <IconButton
        label={isLoading ? panel.stop : panel.reload}
        disabled={!tab || isBlank(tab)}
        onClick={onTab(isLoading ? "stop" : "reload")}
      >
        {isLoading ? <X size={16} /> : <RotateCw size={15} />}
      </IconButton>
      <AddressField key={tab?.id} tab={tab} />
      {agentStatus.busy && (
        <span
          role="status"
          aria-label={panel.agentWorking}
          title={panel.agentWorking}
          className="flex h-6 shrink-0 items-center gap-1.5 rounded-full bg-accent-soft px-2.5 text-accent text-note"
        >
          <i className="size-1.5 animate-pulse rounded-full bg-accent" />
          <span className="@max-[480px]:hidden">
            {agentStatus.toolName ? getFriendlyToolName(agentStatus.toolName) : panel.agentWorking}
          </span>
        </span>
      )}
      {showMenu && (
        <IconButton label={panel.more} aria-haspopup="menu" disabled={!tab} onClick={openMenu}>
          <Ellipsis size={16} />
        </IconButton>
      )}
      {isLoading && <div role="progressbar" aria-label={panel.loading} className="browser-progress" />}
    </div>
  );
}
