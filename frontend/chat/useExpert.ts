import { useEffect, useState } from "react";
import type { ExpertPackage } from "../../shared/experts.ts";
import { useWorkspaceStore } from "../conversations/workspace/workspaceStore.ts";
import { runSources } from "../run/runSources.ts";

/** The expert with this name or id, once the experts are loaded. */
export function useExpert(name: string | null): ExpertPackage | undefined {
  const workspacePath = useWorkspaceStore((state) => state.currentPath);
  const [experts, setExperts] = useState<readonly ExpertPackage[]>([]);
  useEffect(() => {
    if (name) void runSources().experts(workspacePath, name).then(setExperts);
  }, [name, workspacePath]);
  return experts.find((expert) => expert.name === name || expert.expertId === name);
}
