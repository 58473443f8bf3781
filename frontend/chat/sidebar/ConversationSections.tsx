import { type ReactNode, useCallback, useMemo, useState } from "react";
import type { ConversationIndexEntry } from "../../../shared/conversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { ReachedEdge } from "../ReachedEdge.tsx";
import { ConversationRow } from "./ConversationRow.tsx";
import { usePendingDelete } from "./deleteConversationWithUndo.ts";
import { shouldShowConversationInRecents } from "./recents.ts";
import { SidebarSectionHeader } from "./SidebarSectionHeader.tsx";
import { SECTION_ATTRIBUTE, SidebarSectionPinController } from "./SidebarSectionPinController.ts";
import { useNow } from "./useNow.ts";

/** A user may have thousands of conversations: so many rows are drawn at first, and with each step down. */
const ROWS_AT_ONCE = 60;

/** The user's conversations. The header of the section that is read stays at the top. */
export function ConversationSections() {
  const { t, format } = useI18n();
  const { pinned, recents } = useListedConversations();
  const sections = [
    { id: "pinned", label: format(t.sidebar.pinned, { count: pinned.length }), entries: pinned },
    { id: "recents", label: format(t.sidebar.recents, { count: recents.length }), entries: recents },
  ].filter(({ entries }) => entries.length > 0);
  const [folded, setFolded] = useState<readonly string[]>([]);
  const [topId, viewportRef] = useTopSection();
  const now = useNow(60_000);

  const header = ({ id, label }: (typeof sections)[number]) => (
    <SidebarSectionHeader
      label={label}
      collapsed={folded.includes(id)}
      onToggle={() =>
        setFolded((ids) => (ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id]))
      }
    />
  );
  const top = sections.find(({ id }) => id === topId) ?? sections[0];
  if (!top) return <p className="flex-1 px-2.5 py-2 text-muted text-note">{t.sidebar.noConversations}</p>;

  return (
    <div className="@container relative min-h-0 flex-1">
      <div key={top.id} className="sidebar-top-header absolute inset-x-0 top-0 z-1 bg-canvas">
        {header(top)}
      </div>
      <div ref={viewportRef} className="sidebar-list overlay-scroll h-full">
        <div>
          {sections.map((section) => (
            <section key={section.id} {...{ [SECTION_ATTRIBUTE]: section.id }} className="pb-3">
              {section === top ? <div aria-hidden className="h-8" /> : header(section)}
              {!folded.includes(section.id) && <Rows entries={section.entries} now={now} />}
            </section>
          ))}
        </div>
      </div>
    </div>
  );
}

function Rows({ entries, now }: { entries: ConversationIndexEntry[]; now: number }): ReactNode {
  const [count, setCount] = useState(ROWS_AT_ONCE);
  return (
    <ul className="space-y-0.5">
      {entries.slice(0, count).map((entry) => (
        <ConversationRow key={entry.id} entry={entry} now={now} />
      ))}
      {entries.length > count && (
        <li key={count}>
          <ReachedEdge onReach={() => setCount(count + ROWS_AT_ONCE)} />
        </li>
      )}
    </ul>
  );
}

function useListedConversations() {
  const index = useChatStore(({ conversationIndex }) => conversationIndex);
  const activeConversationId = useChatStore((state) => state.activeConversationId);
  const deletedId = usePendingDelete(({ conversationId }) => conversationId);
  const autoHideInactiveConversations = useSettingsStore((state) => state.autoHideInactiveConversations);
  return useMemo(() => {
    const listed = Object.values(index).filter(({ id, aux }) => !aux && id !== deletedId);
    const filter = { autoHideInactiveConversations, activeConversationId };
    return {
      pinned: listed.filter(({ pinned }) => pinned).toSorted((a, b) => (b.pinnedAt ?? 0) - (a.pinnedAt ?? 0)),
      recents: listed
        .filter((entry) => !entry.pinned && shouldShowConversationInRecents(entry, filter))
        .toSorted((a, b) => b.updatedAt - a.updatedAt),
    };
  }, [index, activeConversationId, deletedId, autoHideInactiveConversations]);
}

/** The section at the upper edge of the list, and the ref that the list's viewport takes. */
function useTopSection() {
  const [topId, setTopId] = useState<string>();
  const viewportRef = useCallback((viewport: HTMLElement | null) => {
    if (!viewport) return;
    const controller = new SidebarSectionPinController(viewport, setTopId);
    controller.start();
    return () => controller.stop();
  }, []);
  return [topId, viewportRef] as const;
}
