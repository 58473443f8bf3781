import { UsersRound } from "lucide-react";
import type { WorkbenchTab } from "../../../shared/browserPanel.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useSubagentInspectorStore } from "../../messages/subagents/subagentInspectorStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { FileTypeIconResolver } from "../icons/FileTypeIconResolver.ts";
import { findRun } from "../subagents/findRun.ts";
import { useExtraTabStore } from "./extraTabStore.ts";
import { closeExtraTab } from "./startExtraTab.ts";
import type { ExtraTab } from "./WorkbenchTabBar.tsx";

/** The tab of a subagent's run or a picture that was opened from the chat. The host does not know it. */
export function useExtraTab(tabs: readonly WorkbenchTab[]): ExtraTab | undefined {
  const { t } = useI18n();
  const { content, isActive } = useExtraTabStore();
  const anchorTabIds = useSubagentInspectorStore((state) => state.anchorTabIds);
  const run = useChatStore((state) => findRun(state, content?.kind === "run" ? content : null));
  if (!content) return undefined;
  const common = {
    id: "extra",
    active: isActive,
    onActivate: () => useExtraTabStore.setState({ isActive: true }),
    onClose() {
      closeExtraTab();
      // If other tabs are left, the panel shows them. Otherwise it closes.
      command(({ show, hide }) => (tabs.length > 0 ? show({ focus: false }) : hide()));
    },
  };
  if (content.kind === "picture") {
    const Icon = FileTypeIconResolver.resolve(content.address);
    const title = t.shellExtras.panel.imagePreview;
    return { ...common, title, icon: <Icon size={15} className="text-muted" />, insertIndex: tabs.length };
  }
  return {
    ...common,
    title: run?.agent ?? t.chatExtras.subagent.fallbackName,
    icon: <UsersRound size={15} className="text-muted" />,
    // The tab stands after those that were there when the user opened the run, and before all newer ones.
    insertIndex: tabs.findLastIndex(({ id }) => anchorTabIds.includes(id)) + 1,
  };
}
