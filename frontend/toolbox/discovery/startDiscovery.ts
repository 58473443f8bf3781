import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";
import { toolCallSucceeded } from "../../run/pageEvents.ts";
import { provideToRuns } from "../../run/runSources.ts";
import type { Stop } from "../../shell/features/Feature.ts";

const WORKSPACE_REST_MS = 1200;
const SWEEP_INTERVAL_MS = 3_600_000;

const WRITING_TOOLS = ["save_agent", "skill_manage"];
/** These tools may write anywhere. The input of a call tells whether it was about skills or experts. */
const FILE_TOOLS = ["write", "edit", "bash", "subagent"];

const discovery = () => import("./discoveryStore.ts");
const drafts = () => import("../drafts/draftsStore.ts");

/**
 * Provides runs with skills and experts, and reads both again when they may have changed. They are not read at the
 * start, but when a run or a screen first needs them.
 */
export function startDiscovery(): Stop {
  const refresh = async () => (await discovery()).refreshDiscovery();
  const sweep = async () => {
    if (useWorkspaceStore.getState().currentPath) await (await drafts()).sweepDrafts();
  };
  let rest: ReturnType<typeof setTimeout> | undefined;
  const sweeper = setInterval(sweep, SWEEP_INTERVAL_MS);
  const stops = [
    provideToRuns({
      skills: async (workspacePath) => (await discovery()).skillsFor(workspacePath),
      experts: async (workspacePath, needed) => (await discovery()).expertsFor(workspacePath, needed),
    }),
    useWorkspaceStore.subscribe(({ currentPath }, before) => {
      if (currentPath === before.currentPath) return;
      clearTimeout(rest);
      rest = setTimeout(() => refresh().then(sweep), WORKSPACE_REST_MS);
    }),
    toolCallSucceeded.on(async ({ name, input, workspacePath }) => {
      const isAboutThem = FILE_TOOLS.includes(name) && /skill|agent/i.test(JSON.stringify(input));
      if (isAboutThem || WRITING_TOOLS.includes(name)) await refresh();
      if (name === "skill_propose" && workspacePath) await (await drafts()).sweepDrafts(workspacePath);
    }),
  ];
  return () => {
    clearTimeout(rest);
    clearInterval(sweeper);
    for (const stop of stops) stop();
  };
}
