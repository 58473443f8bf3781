import { type ReactNode, useCallback, useDeferredValue, useMemo, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useProjectStore } from "../../conversations/projects/projectStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { useNow } from "../../shell/useNow.ts";
import { openCreateProjectDialog } from "../chatDialogs.ts";
import { ProjectsSection } from "../projects/ProjectsSection.tsx";
import { ConversationRows } from "./ConversationRows.tsx";
import { usePendingDeletes } from "./deleteConversationWithUndo.ts";
import { shouldShowConversationInRecents } from "./recents.ts";
import { SidebarSectionHeader, type SidebarSectionHeaderProps } from "./SidebarSectionHeader.tsx";
import { SECTION_ATTRIBUTE, SidebarSectionPinController } from "./SidebarSectionPinController.ts";

interface Section extends Pick<SidebarSectionHeaderProps, "label" | "addAction"> {
  id: string;
  body: ReactNode;
}

/** The user's conversations, in sections. The header of the section that he has scrolled to stays at the top. */
export function ConversationSections() {
  const { t, format } = useI18n();
  const { pinned, projects, conversationsByProject, recents, isEmpty } = useListedConversations();
  const now = useNow(60_000);
  const projectsSection = {
    id: "projects",
    label: format(t.project.section, { count: projects.length }),
    body: <ProjectsSection projects={projects} conversationsByProject={conversationsByProject} now={now} />,
    addAction: { label: t.project.create, onClick: () => openCreateProjectDialog() },
  };
  const listSection = (id: "pinned" | "recents", entries: typeof pinned): Section[] =>
    entries.length === 0
      ? []
      : [
          {
            id,
            label: format(t.sidebar[id], { count: entries.length }),
            body: <ConversationRows entries={entries} now={now} />,
          },
        ];
  const sections: Section[] = [
    ...listSection("pinned", pinned),
    projectsSection,
    ...listSection("recents", recents),
  ];
  const [folded, setFolded] = useState<readonly string[]>([]);
  const [topId, viewportRef] = useTopSection();

  const header = ({ id, label, addAction }: Section) => (
    <SidebarSectionHeader
      label={label}
      addAction={addAction}
      collapsed={folded.includes(id)}
      onToggle={() =>
        setFolded((ids) => (ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id]))
      }
    />
  );
  const top = sections.find(({ id }) => id === topId) ?? sections[0] ?? projectsSection;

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
              {!folded.includes(section.id) && section.body}
            </section>
          ))}
          {isEmpty && <p className="px-2.5 py-2 text-muted text-note">{t.sidebar.noConversations}</p>}
        </div>
      </div>
    </div>
  );
}

function useListedConversations() {
  const newest = useChatStore(({ conversationIndex }) => conversationIndex);
  // Defer the drawing of the list: every step of a turn changes the index, and a new message must not wait until 10,000
  // conversations are sorted.
  const drawn = useDeferredValue(newest);
  // The first list is not deferred: it must be there when the splash screen disappears.
  const index = drawn.size > 0 ? drawn : newest;
  const activeConversationId = useChatStore((state) => state.activeConversationId);
  const deleted = usePendingDeletes();
  const autoHideInactiveConversations = useSettingsStore((state) => state.autoHideInactiveConversations);
  const projects = useProjectStore(useShallow((store) => store.getActiveProjects()));
  return useMemo(() => {
    const listed = [...index.values()].filter(({ id, aux }) => !aux && !deleted.has(id));
    const filter = { autoHideInactiveConversations, activeConversationId };
    const unpinned = listed.filter(({ pinned }) => !pinned).toSorted((a, b) => b.updatedAt - a.updatedAt);
    // Conversations of an archived project are listed like those without a project, so that they can be found.
    const projectIds = new Set(projects.map(({ id }) => id));
    const conversationsByProject = Map.groupBy(unpinned, ({ projectId = "" }) =>
      projectIds.has(projectId) ? projectId : undefined,
    );
    return {
      isEmpty: listed.length === 0,
      projects,
      conversationsByProject,
      pinned: listed.filter(({ pinned }) => pinned).toSorted((a, b) => (b.pinnedAt ?? 0) - (a.pinnedAt ?? 0)),
      recents: (conversationsByProject.get(undefined) ?? []).filter((entry) =>
        shouldShowConversationInRecents(entry, filter),
      ),
    };
  }, [index, projects, activeConversationId, deleted, autoHideInactiveConversations]);
}

/** Gives the id of the section at the upper edge of the list, and the ref for the element that scrolls the list. */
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
