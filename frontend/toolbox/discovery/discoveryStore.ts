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

/** How long a message waits for the account's list of experts if it can also be answered without it. */
const EXPERT_LIST_PATIENCE_MS = 1000;

const log = createLogger("discovery");

type Workspace = string | null;

interface Found {
  skills: InstalledSkill[];
  localAgents: ExpertPackage[];
}

interface DiscoveryState extends Found {
  /** The workspace to which these skills and experts belong; undefined until they were read for the first time. */
  workspace?: Workspace;
  remoteAgents: ExpertPackage[];
  isLoadingRemote: boolean;
  /** Why the skills and experts could not be read the last time. The lists are then still the earlier ones. */
  error?: string;
}

/** What the screens show: the skills and experts of the current workspace. */
export const useDiscoveryStore = create<DiscoveryState>()(() => ({
  skills: [],
  localAgents: [],
  remoteAgents: [],
  isLoadingRemote: false,
}));

/**
 * What was found for each workspace, or is still being read: runs in several workspaces may start at the same time. A
 * refresh empties it.
 */
const discoveries = new Map<Workspace, Promise<Found>>();
let remoteList: Promise<void> | undefined;

/** The workspace whose skills are to be read; null for a scratch folder, which has none of its own. */
export function discoveryWorkspace(path = useWorkspaceStore.getState().currentPath): Workspace {
  return path && !isAutoCreatedScratchWorkspace(path) ? path : null;
}

/** Reads skills and experts again, even while they are being read: that may have missed a file written just now. */
export async function refreshDiscovery(): Promise<void> {
  discoveries.clear();
  void loadRemoteAgents();
  await discoveryOf(discoveryWorkspace());
}

export async function skillsFor(workspacePath: Workspace): Promise<InstalledSkill[]> {
  return (await discoveryOf(discoveryWorkspace(workspacePath))).skills;
}

/**
 * The experts for a run. It waits for the account's whole list only if the expert `needed` is not known yet, else for a
 * second at most.
 */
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

/** If an expert of the account and one in a file have the same name, the account's counts. */
export function allAgents({
  remoteAgents,
  localAgents,
}: Pick<DiscoveryState, "remoteAgents" | "localAgents">) {
  const taken = new Set(remoteAgents.map(({ name }) => name));
  return [...remoteAgents, ...localAgents.filter(({ name }) => !taken.has(name))];
}

/** Never rejects: if nothing can be read, the earlier skills and experts are returned. The next call tries again. */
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
    // The earlier lists may belong to another workspace, whose skills must not show up in this one.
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
    // An empty answer leaves the earlier experts in place. Otherwise every chat that is bound to one of them would
    // refuse its messages.
    const found = remoteAgents.length > 0 ? { remoteAgents } : {};
    if (remoteList === loading) useDiscoveryStore.setState({ ...found, isLoadingRemote: false });
  });
  remoteList = loading;
  return loading;
}

// When the user signs in, out or into another account, the old experts are dropped and the new ones loaded.
useAuthStore.subscribe(({ user }, before) => {
  if (!remoteList || user?.tokenValue === before.user?.tokenValue) return;
  useDiscoveryStore.setState({ remoteAgents: [] });
  void loadRemoteAgents();
});
