import { join } from "node:path";
import { isRecord } from "../../shared/isRecord.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import type { ProjectRegistryRepository } from "../conversations/projects/ProjectRegistryRepository.ts";
import type { GuardedFiles } from "../storage/GuardedFiles.ts";
import { ScheduledTaskService } from "./ScheduledTaskService.ts";
import { ScheduledTaskWorkspaceProvisioner } from "./ScheduledTaskWorkspaceProvisioner.ts";
import { scheduleRoutes } from "./scheduleRoutes.ts";

interface SchedulesContext {
  dataDirectory: string;
  homeStateDirectory: string;
  projects: ProjectRegistryRepository;
  guardedFiles: GuardedFiles;
  isConversationRunning(conversationId: string): boolean;
}

export interface Schedules extends HostDomain {
  tasks: ScheduledTaskService;
}

export function createSchedules(context: SchedulesContext): Schedules {
  const file = join(context.dataDirectory, "scheduled-tasks.json");
  const tasks = new ScheduledTaskService({
    file,
    workspaces: new ScheduledTaskWorkspaceProvisioner(context.projects, context.homeStateDirectory),
    isConversationRunning: context.isConversationRunning,
  });
  return {
    tasks,
    routes(api) {
      context.guardedFiles.add("tasks", file, isRecord);
      scheduleRoutes(tasks)(api);
    },
  };
}
