import { create } from "zustand";
import type { ExpertPackage } from "../../../shared/experts.ts";
import { skillActivationPolicy } from "../../../shared/skills/SkillActivationPolicy.ts";
import { isAutoCreatedScratchWorkspace } from "../../../shared/workspacePaths.ts";
import { useAuthStore } from "../../account/authStore.ts";
import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { discoverAgents } from "./discoverAgents.ts";
import { discoverSkills, type InstalledSkill } from "./discoverSkills.ts";
import { fetchExpertsWithCache } from "./remoteExperts.ts";

/** How long a message waits for the account's experts when it can be answered without them. */
const EXPERT_LIST_PATIENCE_MS = 1000;

const log = createLogger("discovery");

type Workspace = string | null;

interface Found {
  skills: InstalledSkill[];
  localAgents: ExpertPackage[];
}

interface DiscoveryState extends Found {
  /** Whose skills and experts these are; absent until a discovery has succeeded. */
  workspace?: Workspace;
  remoteAgents: ExpertPackage[];
  isLoadingRemote: boolean;
  /** Why the latest discovery failed. The lists are those from before. */
  error?: string;
}

/** What the screens show: the skills and experts of the current workspace. */
export const useDiscoveryStore = create<DiscoveryState>()(() => ({
  skills: [],
  localAgents: [],
  remoteAgents: [],
  isLoadingRemote: false,
}));

/** Runs in several workspaces start at the same time, so each has its own discovery. Emptied by every refresh. */
const discoveries = new Map<Workspace, Promise<Found>>();
let remoteList: Promise<void> | undefined;

/** A scratch folder holds no skills of its own. */
export function discoveryWorkspace(path = useWorkspaceStore.getState().currentPath): Workspace {
  return path && !isAutoCreatedScratchWorkspace(path) ? path : null;
}

/** Looks again, also while an earlier discovery is still running: that one may have missed what was just written. */
export async function refreshDiscovery(): Promise<void> {
  discoveries.clear();
  void loadRemoteAgents();
  await discoveryOf(discoveryWorkspace());
}

export async function skillsFor(workspacePath: Workspace): Promise<InstalledSkill[]> {
  return (await discoveryOf(discoveryWorkspace(workspacePath))).skills;
}

/** Only an expert that is `needed`, and lies in no file, is worth the whole wait for the account's list. */
export async function expertsFor(workspacePath: Workspace, needed?: string): Promise<ExpertPackage[]> {
  const patience = new Promise((resolve) => setTimeout(resolve, EXPERT_LIST_PATIENCE_MS));
  const isFirst = remoteList === undefined;
  const listed = remoteList ?? loadRemoteAgents();
  const { localAgents } = await discoveryOf(discoveryWorkspace(workspacePath));
  const known = () => allAgents({ ...useDiscoveryStore.getState(), localAgents });
  if (needed && !known().some(({ name, expertId }) => name === needed || expertId === needed)) {
    await (isFirst ? listed : loadRemoteAgents());
  } else if (useDiscoveryStore.getState().remoteAgents.length === 0) {
    await Promise.race([listed, patience]);
  }
  return known();
}

/** No file takes the place of one of the account's experts. */
export function allAgents({
  remoteAgents,
  localAgents,
}: Pick<DiscoveryState, "remoteAgents" | "localAgents">) {
  const taken = new Set(remoteAgents.map(({ name }) => name));
  return [...remoteAgents, ...localAgents.filter(({ name }) => !taken.has(name))];
}

/** Never fails: what was found before stands in, and the next caller tries again. */
async function discoveryOf(workspace: Workspace): Promise<Found> {
  const discovery = discoveries.get(workspace) ?? discover(workspace);
  discoveries.set(workspace, discovery);
  const isLatest = () => discoveries.get(workspace) === discovery;
  try {
    const found = await discovery;
    if (isLatest() && workspace === discoveryWorkspace()) {
      useDiscoveryStore.setState({ ...found, workspace, error: undefined });
    }
    return found;
  } catch (error) {
    log.warn("Discovery refresh failed:", error);
    if (isLatest()) {
      discoveries.delete(workspace);
      useDiscoveryStore.setState({ error: failureText(error) });
    }
    const before = useDiscoveryStore.getState();
    // What was found for another workspace must not show in this one.
    return before.workspace === workspace || !before.workspace ? before : { skills: [], localAgents: [] };
  }
}

async function discover(workspace: Workspace): Promise<Found> {
  const [skills, localAgents] = await Promise.all([discoverSkills(workspace), discoverAgents(workspace)]);
  const keys = skills
    .filter((skill) => skillActivationPolicy.isProjectSkill(skill))
    .map((skill) => skillActivationPolicy.createKey(skill));
  if (keys.length > 0) useSettingsStore.getState().initializeProjectSkillActivation(keys);
  return { skills, localAgents };
}

function loadRemoteAgents(): Promise<void> {
  useDiscoveryStore.setState({ isLoadingRemote: true });
  const loading: Promise<void> = fetchExpertsWithCache().then((remoteAgents) => {
    // One answer without a list, and every chat that is bound to such an expert would refuse its messages.
    const found = remoteAgents.length > 0 ? { remoteAgents } : {};
    if (remoteList === loading) useDiscoveryStore.setState({ ...found, isLoadingRemote: false });
  });
  remoteList = loading;
  return loading;
}

// One account's experts are not the next one's.
useAuthStore.subscribe(({ user }, before) => {
  if (!remoteList || user?.tokenValue === before.user?.tokenValue) return;
  useDiscoveryStore.setState({ remoteAgents: [] });
  void loadRemoteAgents();
});
