import type { NewScheduledTask, ScheduledTask, ScheduledTaskPatch } from "../schedule.ts";
import { type Done, route } from "./route.ts";

/**
 * Also plans the next run of every task whose time has passed, and closes runs that were cut short. If a page asks for
 * the first time (`isPageNew`), the runs that were due before count as missed, since no page was there to start them.
 */
export const listSchedules = route<{ isPageNew?: boolean }, ScheduledTask[]>("GET", "/schedules");

export const createSchedule = route<Partial<NewScheduledTask>, ScheduledTask>("POST", "/schedules");

// The next two routes answer with HTTP status 404 if there is no such task.
export const updateSchedule = route<ScheduledTaskPatch & { id: string }, ScheduledTask>(
  "PUT",
  "/schedules/:id",
);
export const removeSchedule = route<{ id: string }, Done>("DELETE", "/schedules/:id");
