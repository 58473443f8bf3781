/*
 * Collects experts from up to three folders: the user's, the project's and the one shipped with
 * the program. The folders are read in parallel, and the results are then merged by name.
 */
import type { ExpertPackage } from "../../../shared/experts.ts";
import { joinPath, ownItemsDir } from "../../../shared/skills/skillFolders.ts";
import { exists, readDir, readTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir, resolveResource } from "../../shell/desktopBridge/paths.ts";
import { productEdition } from "../../shell/productEdition.ts";

/**
 * The experts that are stored as files. Of several with the same name, the program's own wins, then the project's, then
 * the user's.
 */
export async function discoverAgents(workspacePath: string | null): Promise<ExpertPackage[]> {
  // The order sets the precedence, lowest first. An entry is falsy where there is no workspace or
  // the edition is domestic, and counts as an empty folder.
  const folders = [
    ownItemsDir(await homeDir(), "agents"),
    workspacePath && joinPath(workspacePath, ".tavo/agents"),
    !productEdition.isDomestic && (await resolveResource("builtin-agents")),
  ];
  const found = await Promise.all(folders.map((folder) => (folder ? agentsIn(folder) : [])));
  // A later entry replaces an earlier one of the same name but keeps its place: if the user and
  // the project both have "writer", the project's stands where the user's was.
  return [...new Map(found.flat().map((agent) => [agent.name, agent])).values()];
}

async function agentsIn(folder: string): Promise<ExpertPackage[]> {
  if (!(await exists(folder))) return [];
  const { parseAgentFile } = await import("../../../shared/skills/agentFile.ts");
  const entries = await readDir(folder).catch(() => []);
  const agents = entries
    .filter(({ isDirectory }) => isDirectory)
    .map(async ({ path }) => {
      const file = joinPath(path, "AGENT.md");
      // A file that cannot be read is parsed as empty text, so it does not make the whole search
      // fail. If the parser returns nothing, the empty list vanishes in `flat`.
      return parseAgentFile(await readTextFile(file).catch(() => ""), file) ?? [];
    });
  return (await Promise.all(agents)).flat();
}
