import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { displayTitle } from "../../shell/conversationEntries.ts";
import { useShownView } from "../mainViews.ts";
import { SidePanels } from "../SidePanels.tsx";
import { TopBarPageTools } from "./TopBarPageTools.tsx";

/**
 * The bar at the top of the window, beside the sidebar: the title of the open conversation, and buttons for the page as
 * a whole.
 */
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
