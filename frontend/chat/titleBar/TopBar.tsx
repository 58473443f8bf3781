import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { displayTitle } from "../../shell/conversationEntries.ts";
import { useShownView } from "../mainViews.ts";
import { SidePanels } from "../SidePanels.tsx";
import { TopBarPageTools } from "./TopBarPageTools.tsx";

/** The upper edge of the sheet: what is open, and what concerns the page as a whole. */
export function TopBar() {
  const view = useShownView();
  const title = useChatStore(({ activeConversationId, conversationIndex }) => {
    const entry = activeConversationId ? conversationIndex.get(activeConversationId) : undefined;
    return entry && displayTitle(entry);
  });
  return (
    <header className="top-bar">
      <div className="min-w-0 flex-1">
        {!view && title && <h1 className="truncate font-medium text-list text-secondary">{title}</h1>}
      </div>
      <TopBarPageTools />
      <SidePanels part="buttons" />
    </header>
  );
}
