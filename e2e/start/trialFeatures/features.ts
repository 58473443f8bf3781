import { FlaskConical as icon } from "lucide-react";
import type { Feature } from "../../../frontend/shell/features/Feature.ts";

const fail = () => {
  throw new Error("Broken on purpose");
};

/** Takes the place of the program's list of features. */
export const features: Record<string, Feature> = {
  throwing: { start: fail },
  endless: { start: () => new Promise(() => {}) },
  crashing: { views: [{ mode: "crash", icon, label: () => "Crash", load: async () => ({ default: fail }) }] },
  trial: {
    views: [
      { mode: "trial", icon, label: () => "Trial", load: () => import("./TrialView.ts") },
      { mode: "absent", icon, label: () => "Absent", isOffered: () => false, load: fail },
    ],
    settingsTabs: [
      { id: "trial", rank: 30, icon, label: () => "Trial tab", load: () => import("./TrialView.ts") },
    ],
    start: () => void document.documentElement.setAttribute("data-trial-started", ""),
  },
};
