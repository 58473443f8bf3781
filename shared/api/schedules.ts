import type { NewScheduledTask, ScheduledTask, ScheduledTaskPatch } from "../schedule.ts";
import { type Done, route } from "./route.ts";

/**
 * Also moves next runs that have passed, and ends runs that were cut short. For a page that asks for the first time
 * (`isPageNew`) they have been missed: nobody was there to begin them.
 */
export const listSchedules = route<{ isPageNew?: boolean }, ScheduledTask[]>("GET", "/schedules");

export const createSchedule = route<Partial<NewScheduledTask>, ScheduledTask>("POST", "/schedules");

// HTTP status 404 from these two: there is no such task.
export const updateSchedule = route<ScheduledTaskPatch & { id: string }, ScheduledTask>(
  "PUT",
  "/schedules/:id",
);
export const removeSchedule = route<{ id: string }, Done>("DELETE", "/schedules/:id");
