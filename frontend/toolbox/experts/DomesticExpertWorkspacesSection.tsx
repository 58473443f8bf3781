/*
 * Lists the projects of the kind "expert-workspace" as cards, the most recently active first, and
 * offers to create one. Clicking a card leads into the workspace's latest conversation, or into a
 * new one if it has none. Projects and conversations come from two separate stores and are matched
 * by project ID. The search narrows the list by name and description.
 */
import { Briefcase, Clock, Folder, Plus } from "lucide-react";
import type { Project } from "../../../shared/api/projects.ts";
import { openCreateProjectDialog } from "../../chat/chatDialogs.ts";
import { openConversation } from "../../chat/openConversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useProjectStore } from "../../conversations/projects/projectStore.ts";
import { formatCoarseRelativeTime } from "../../messages/user/relativeTime.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { format, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { expertTexts } from "../../shell/i18n/texts/experts.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { useNow } from "../../shell/useNow.ts";
import { cardGrid, IconTile, ItemCard } from "../items/parts.tsx";
import { useToolboxSearch } from "../useToolboxSearch.ts";

const DAY_MS = 86_400_000;

/**
 * Shared by the button of the empty list and the one in AddWorkspaceButton, so both open the
 * dialog with the same options.
 */
const createWorkspace = () =>
  openCreateProjectDialog({ presentation: "expert-workspace", stayOnCurrentPage: true });

/** In the domestic edition an expert is a workspace with instructions of its own. */
export function DomesticExpertWorkspacesSection() {
  const { workspaces: texts, noMatch } = useTexts(expertTexts);
  const projects = useProjectStore((state) => state.projects);
  const query = useToolboxSearch();
  // Sorting in place is fine here, because Object.values and filter have made new arrays and the
  // store's own data isn't touched. A missing description counts as empty; otherwise the word
  // "undefined" would be searchable.
  const listed = Object.values(projects)
    .filter(({ kind, archived }) => kind === "expert-workspace" && !archived)
    .filter(({ name, description = "" }) => `${name} ${description}`.toLowerCase().includes(query))
    .sort((a, b) => b.lastActiveAt - a.lastActiveAt);
  // An empty list has two causes. With a query, only the missing match is reported; without one,
  // there are no workspaces yet and the user is offered to create the first.
  if (listed.length === 0) {
    const icon = <Briefcase size={24} />;
    if (query) return <EmptyState icon={icon} title={noMatch} />;
    const action = (
      <Button variant="outline" onClick={createWorkspace}>
        {texts.createFirst}
      </Button>
    );
    return <EmptyState icon={icon} title={texts.emptyTitle} hint={texts.emptyDescription} action={action} />;
  }
  return (
    <section>
      <h2 className="mb-2.5 font-medium text-list text-secondary">
        {format(texts.workspaceCount, { count: listed.length })}
      </h2>
      <ul className={cardGrid}>
        {listed.map((project) => (
          <WorkspaceCard key={project.id} project={project} />
        ))}
      </ul>
    </section>
  );
}

/**
 * Shows one workspace with its number of conversations and its last activity. Both the count and
 * the choice of the conversation to enter rest on the same list, so a card that counts 0 is one
 * that starts a new conversation.
 */
function WorkspaceCard({
  project: { id, name, description, workspacePath, lastActiveAt },
}: {
  project: Project;
}) {
  const { locale } = useI18n();
  const texts = useTexts(expertTexts).workspaces;
  const now = useNow(60_000);
  const index = useChatStore((state) => state.conversationIndex);
  // Conversations marked aux are left out, so they are neither counted nor opened by a click on
  // the card.
  const conversations = [...index.values()].filter(({ projectId, aux }) => projectId === id && !aux);
  // Opens the conversation updated last. If there is none, a new one is created in the workspace's
  // folder and tied to the project by its ID, without which this card wouldn't find it later; then
  // the toolbox is closed.
  const enter = () => {
    const [latest] = conversations.toSorted((a, b) => b.updatedAt - a.updatedAt);
    if (latest) return openConversation(latest.id);
    useChatStore.getState().createConversation(workspacePath, { projectId: id });
    useSettingsStore.getState().closeToolbox();
  };
  // Activity less than a day old is shown as relative time, anything older as a date: 23 hours ago
  // is relative, exactly 24 hours already a date.
  return (
    <ItemCard
      icon={
        <IconTile>
          <Briefcase size={18} />
        </IconTile>
      }
      name={name}
      description={description || texts.defaultDescription}
      onOpen={enter}
      footer={
        <>
          <Folder size={13} />
          {format(texts.conversationCount, { count: conversations.length })}
          <Clock size={13} className="ml-2" />
          {now - lastActiveAt < DAY_MS
            ? formatCoarseRelativeTime(lastActiveAt, now)
            : new Date(lastActiveAt).toLocaleDateString(locale)}
          <span className="ml-auto font-medium text-accent">{texts.enter}</span>
        </>
      }
    />
  );
}

export function AddWorkspaceButton() {
  const texts = useTexts(expertTexts).workspaces;
  return (
    <Button onClick={createWorkspace}>
      <Plus size={15} />
      {texts.create}
    </Button>
  );
}
