import { startConversationIndex } from "../conversations/index/conversationIndex.ts";
import { startProjects } from "../conversations/projects/projects.ts";
import { startInterruptedRunsRecovery } from "../conversations/runs/interruptedRuns.ts";
import { installConversationTitleListener } from "../conversations/titles/generatedTitles.ts";
import { preloadMarkdown } from "../messages/markdown/MarkdownRenderer.tsx";
import { startSettings } from "../settings/startSettings.ts";
import { reportFileDrags } from "./fileDrag.ts";
import { createLogger } from "./logging/logger.ts";
import { loadLateViews } from "./ui/lateView.tsx";

const log = createLogger("startup");

type Stop = () => void;

interface StartupTask {
  name: string;
  /** Starts something that lives as long as the page, and returns what ends it. */
  start: () => Stop | undefined | Promise<Stop | undefined>;
}

/** What the page starts once it stands, in this order. Every domain adds its own line. */
const startupTasks: StartupTask[] = [
  { name: "settings", start: startSettings },
  { name: "file drags", start: reportFileDrags },
  { name: "conversation index", start: startConversationIndex },
  { name: "generated titles", start: installConversationTitleListener },
  { name: "projects", start: startProjects },
  { name: "interrupted runs", start: startInterruptedRunsRecovery },
  { name: "late views", start: loadLateViews },
  { name: "markdown", start: preloadMarkdown },
];

/** Runs the tasks one after another; a failing one does not keep the others from starting. */
export function runStartupTasks(onReady: () => void): Stop {
  let stopped = false;
  const stops: Stop[] = [];
  const run = async () => {
    for (const { name, start } of startupTasks) {
      if (stopped) return;
      try {
        const stop = await start();
        if (stopped) stop?.();
        else if (stop) stops.push(stop);
      } catch (error) {
        log.warn(`${name} failed`, error);
      }
    }
    onReady();
  };
  void run();
  return () => {
    stopped = true;
    for (const stop of stops.reverse()) stop();
  };
}
