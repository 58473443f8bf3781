import { join } from "node:path";
import type { HostDomain } from "../api/HostDomain.ts";
import type { ProjectRegistryRepository } from "../conversations/projects/ProjectRegistryRepository.ts";
import { ScheduledTaskService } from "./ScheduledTaskService.ts";
import { ScheduledTaskWorkspaceProvisioner } from "./ScheduledTaskWorkspaceProvisioner.ts";
import { scheduleRoutes } from "./scheduleRoutes.ts";

interface SchedulesContext {
  dataDirectory: string;
  homeStateDirectory: string;
  projects: ProjectRegistryRepository;
  isConversationRunning(conversationId: string): boolean;
}

export interface Schedules extends HostDomain {
  tasks: ScheduledTaskService;
}

export function createSchedules(context: SchedulesContext): Schedules {
  const tasks = new ScheduledTaskService({
    file: join(context.dataDirectory, "scheduled-tasks.json"),
    workspaces: new ScheduledTaskWorkspaceProvisioner(context.projects, context.homeStateDirectory),
    isConversationRunning: context.isConversationRunning,
  });
  return { tasks, routes: scheduleRoutes(tasks) };
}
