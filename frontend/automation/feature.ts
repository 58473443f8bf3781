import { CalendarClock } from "lucide-react";
import type { Feature } from "../shell/features/Feature.ts";

export const automation: Feature = {
  views: [
    {
      mode: "automation",
      icon: CalendarClock,
      label: (t) => t.sidebar.scheduledTasks,
      load: () => import("./AutomationView.tsx"),
    },
  ],
  start: async () => (await import("./startAutomation.ts")).startAutomation(),
};
