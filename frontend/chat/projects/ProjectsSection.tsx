import { Archive, ArchiveRestore, Clock, Folder, Plus, Trash2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import type { Project } from "../../../shared/api/projects.ts";
import type { ConversationIndexEntry } from "../../../shared/conversation.ts";
import { useProjectStore } from "../../conversations/projects/projectStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { openCreateProjectDialog } from "../chatDialogs.ts";
import { quietRow } from "../sidebar/rowLooks.ts";
import { ProjectItem } from "./ProjectItem.tsx";
import { deleteProject } from "./projectCommands.ts";

interface ProjectsSectionProps {
  /** The projects that are not archived. */
  projects: readonly Project[];
  conversationsByProject: ReadonlyMap<string | undefined, readonly ConversationIndexEntry[]>;
  now: number;
}

/** The list of projects in the sidebar, without its header. */
export function ProjectsSection({ projects, conversationsByProject, now }: ProjectsSectionProps) {
  const { t } = useI18n();
  const isScheduled = ({ kind }: Project) => kind === "automation-workspace";
  const own = projects.filter((project) => !isScheduled(project));
  const list = (listed: readonly Project[]) => (
    <ul className="space-y-px">
      {listed.map((project) => (
        <ProjectItem
          key={project.id}
          project={project}
          conversations={conversationsByProject.get(project.id) ?? []}
          now={now}
        />
      ))}
    </ul>
  );
  return (
    <>
      {own.length === 0 ? (
        <button type="button" className={quietRow} onClick={() => openCreateProjectDialog()}>
          <Plus size={14} className="shrink-0" />
          <span className="truncate">{t.project.empty}</span>
        </button>
      ) : (
        list(own)
      )}
      <ScheduledProjects projects={projects.filter(isScheduled)}>{list}</ScheduledProjects>
      <ArchivedProjects />
    </>
  );
}

interface ScheduledProjectsProps {
  projects: readonly Project[];
  children: (projects: readonly Project[]) => ReactNode;
}

/**
 * The projects of scheduled tasks. Each task has one, so they are folded away: they would bury the user's own projects.
 * The list opens for a project that was just made.
 */
function ScheduledProjects({ projects, children }: ScheduledProjectsProps) {
  const { t } = useI18n();
  const hasExpanded = useProjectStore(({ expandedProjectIds }) =>
    projects.some(({ id }) => expandedProjectIds.includes(id)),
  );
  const [isShown, setShown] = useState<boolean>();
  // Open the list by itself only once. If it always followed `hasExpanded`, it would close whenever the user folds the
  // last unfolded project in it.
  if (hasExpanded && isShown === undefined) setShown(true);
  if (projects.length === 0) return null;
  return (
    <>
      <button
        type="button"
        aria-expanded={isShown === true}
        className={quietRow}
        onClick={() => setShown(!isShown)}
      >
        <Clock size={14} className="shrink-0" />
        <span className="truncate">{t.shellExtras.sidebar.automationWorkspace}</span>
        <span className="tabular-nums">{projects.length}</span>
      </button>
      {isShown && <div className="pl-3">{children(projects)}</div>}
    </>
  );
}

function ArchivedProjects() {
  const { t, format } = useI18n();
  const archived = useProjectStore(useShallow((store) => store.getArchivedProjects()));
  const [isShown, setShown] = useState(false);
  if (archived.length === 0) return null;
  return (
    <>
      <button type="button" aria-expanded={isShown} className={quietRow} onClick={() => setShown(!isShown)}>
        <Archive size={14} />
        {format(t.project.archived, { count: archived.length })}
      </button>
      {isShown && (
        <ul>
          {archived.map((project) => (
            <li key={project.id} className="flex h-8 items-center pr-1 pl-7.5 text-list text-muted">
              <Folder size={14} className="shrink-0" />
              <span title={project.workspacePath} className="ml-2 min-w-0 flex-1 truncate">
                {project.name}
              </span>
              <IconButton
                label={t.project.restore}
                size="icon-xs"
                onClick={() => useProjectStore.getState().restoreProject(project.id)}
              >
                <ArchiveRestore size={14} />
              </IconButton>
              <IconButton
                label={t.common.delete}
                size="icon-xs"
                // Ignore the second press of a double click: it would delete the next row.
                onClick={({ detail }) => detail < 2 && deleteProject(project)}
              >
                <Trash2 size={14} />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
