import type { AuxWorkbenchTab, WorkbenchTab } from "../../../shared/browserPanel.ts";
import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { workbenchTexts } from "../../shell/i18n/texts/workbench.ts";

/** Opens a side chat: a conversation beside the open one, with the same folder. It is deleted with its tab. */
export async function createAuxChatTab(): Promise<void> {
  const { activeConversationId: workbenchId, snapshot, openAuxChat } = useBrowserPanelStore.getState();
  if (!workbenchId) return;
  const { activeConversationId, conversationIndex, createConversation } = useChatStore.getState();
  const workspacePath = conversationIndex.get(activeConversationId ?? "")?.workspacePath;
  const id = createConversation(workspacePath, { skipActivate: true, aux: true });
  const { auxChatTitle } = getTexts(workbenchTexts).workbench;
  useSettingsStore.getState().setRightPanelCollapsed(false);
  await openAuxChat(id, `${auxChatTitle} ${nextNumber(snapshot.workbenchTabs)}`);
}

/** The number of a new side chat: the smallest that no other has. A side chat without a number counts as number 1. */
export function nextNumber(tabs: readonly WorkbenchTab[]): number {
  const used = new Set(tabs.filter(isAuxTab).map(({ title }) => Number(/\d+$/.exec(title)?.[0] ?? 1)));
  let number = 1;
  while (used.has(number)) number++;
  return number;
}

export function isAuxTab(tab: WorkbenchTab): tab is AuxWorkbenchTab {
  return tab.type === "aux";
}
