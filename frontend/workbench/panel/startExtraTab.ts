import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { useSubagentInspectorStore } from "../../messages/subagents/subagentInspectorStore.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { usePreviewStore } from "../preview/previewStore.ts";
import { type ExtraContent, useExtraTabStore } from "./extraTabStore.ts";

/**
 * Opens a tab for a subagent's run or a picture on which the user clicks in the chat. It stays until he closes it or
 * turns to another conversation.
 */
export function startExtraTab(): Stop {
  const show = (content: ExtraContent) => useExtraTabStore.setState({ content, isActive: true });
  const drop = (kind: ExtraContent["kind"]) => {
    if (useExtraTabStore.getState().content?.kind === kind)
      useExtraTabStore.setState({ content: null, isActive: false });
  };
  const stops = [
    useSubagentInspectorStore.subscribe(({ selection }, before) => {
      if (selection === before.selection) return;
      if (!selection) return drop("run");
      show({ kind: "run", ...selection });
      usePreviewStore.getState().closePreview();
    }),
    usePreviewStore.subscribe(({ previewFilePath }, before) => {
      if (previewFilePath === before.previewFilePath) return;
      if (!previewFilePath) return drop("picture");
      show({ kind: "picture", address: previewFilePath });
      useSubagentInspectorStore.getState().close();
    }),
    useBrowserPanelStore.subscribe(({ snapshot }, { snapshot: before }) => {
      if (snapshot.conversationId !== before.conversationId) closeExtraTab();
      // A busy agent may turn to another web page. That must not hide the run or picture that the user is looking at.
      else if (snapshot.activeWorkbenchTabId !== before.activeWorkbenchTabId && !snapshot.agentStatus.busy)
        useExtraTabStore.setState({ isActive: false });
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

export function closeExtraTab(): void {
  useSubagentInspectorStore.getState().close();
  usePreviewStore.getState().closePreview();
}
