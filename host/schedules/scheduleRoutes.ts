import type { FastifyInstance } from "fastify";
import { createSchedule, listSchedules, removeSchedule, updateSchedule } from "../../shared/api/schedules.ts";
import { type NewScheduledTask, type ScheduledTaskPatch, UNNAMED_TASK } from "../../shared/schedule.ts";
import { ApiFailure } from "../api/ApiFailure.ts";
import { handle } from "../api/handle.ts";
import type { ScheduledTaskService } from "./ScheduledTaskService.ts";

export function scheduleRoutes(tasks: ScheduledTaskService) {
  return (api: FastifyInstance): void => {
    handle(api, listSchedules, ({ isPageNew }) => tasks.list(isPageNew === "true"));
    handle(api, createSchedule, (body) =>
      tasks.create({
        ...body,
        name: String(body.name || UNNAMED_TASK),
        prompt: String(body.prompt ?? ""),
        // A schedule in an unknown form is stored as it is, and the task then has no next run.
        schedule: body.schedule || { frequency: "manual" },
      } as NewScheduledTask),
    );
    handle(api, updateSchedule, async ({ id, ...patch }) => {
      const task = await tasks.update(String(id), patch as ScheduledTaskPatch);
      if (!task) throw notFound();
      return task;
    });
    handle(api, removeSchedule, async ({ id }) => {
      if (!(await tasks.remove(String(id)))) throw notFound();
      return { ok: true };
    });
  };
}

function notFound(): ApiFailure {
  return new ApiFailure("NOT_FOUND", "Scheduled task not found", 404);
}
