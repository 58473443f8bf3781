/*
 * Answers the page's requests to find and download skills, and supplies each agent run with skill
 * tools and a record of its changes. The closures share the home folder, the folder of built-in
 * skills and a map of histories by run. `history` and `manageTool` both go through that map, so
 * whatever changes a skill during a run is recorded in one place. Calling `createSkills` also sets
 * the environment variables through which scripts find the commands.
 */
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { discoverSkillFiles, downloadSkill } from "../../shared/api/skills.ts";
import { skillSourceFolders } from "../../shared/skills/skillFolders.ts";
import { UNSAVED_EDITS_FOLDER } from "../../shared/unsavedEdits.ts";
import type { SessionAdditionProvider } from "../agent/sessions/SessionAddition.ts";
import type {
  BackendToolContext,
  BackendToolProviderEntry,
  BackendToolSpec,
} from "../agent/tools/BackendToolSpec.ts";
import { ApiFailure, failingAs } from "../api/ApiFailure.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { handle } from "../api/handle.ts";
import type { Build } from "../build.ts";
import type { ProductEditionPolicy } from "../edition/editionPolicies.ts";
import { checkReachable } from "../storage/checkReachable.ts";
import { adoptFormerSkills } from "./adoptFormerSkills.ts";
import type { SkillTurnHistory } from "./SkillTurnHistory.ts";

interface SkillsContext {
  dataDirectory: string;
  pagesFolder: string;
  homeStateDirectory: string;
  build: Pick<Build, "resources" | "services">;
  edition: ProductEditionPolicy;
  fetch: typeof fetch;
}

export interface Skills extends HostDomain {
  tools: BackendToolProviderEntry;
  /** Records what a run's file tools change in skills, so that the user can undo it. */
  history: SessionAdditionProvider;
  /** Creates the tool `skill_manage` for one folder of skills. Its changes are recorded in the run's history too. */
  manageTool(run: BackendToolContext, folder: string): Promise<BackendToolSpec>;
}

/** Finds skills for the page, downloads skill packages, and gives the agent its tools for skills. */
export function createSkills({
  dataDirectory,
  pagesFolder,
  homeStateDirectory,
  build,
  edition,
  fetch,
}: SkillsContext): Skills {
  const home = dirname(homeStateDirectory);
  // Takes the first folder that exists: the one in the build's resources goes before the one in
  // the working directory. With neither, it stays undefined.
  const builtinFolder = [build.resources, process.cwd()]
    .map((root) => join(root, "builtin-skills"))
    .find(existsSync);
  // Keyed by the run's request, so calls that belong to one run get the same history. The weak
  // keys let an entry go together with its request.
  const histories = new WeakMap<object, SkillTurnHistory>();
  const historyOf = async ({ request }: BackendToolContext) => {
    const { SkillTurnHistory } = await import("./SkillTurnHistory.ts");
    // Nothing is awaited between this lookup and `set`. With an `await` in between, two calls for
    // one run could each create a history, and the changes would be spread over both.
    const history = histories.get(request) ?? new SkillTurnHistory(home);
    histories.set(request, history);
    return history;
  };

  // The path of a command that ships with the program. The agent's scripts call it through an environment variable,
  // such as `TAVO_CONVERT`.
  const commandPath = (name: string) => join(import.meta.dirname, "commands", name);
  // Set on this process, so that programs started later with its environment inherit them.
  process.env.TAVO_NODE = process.execPath;
  process.env.TAVO_SCRIPT = commandPath("scriptCommand.ts");
  process.env.TAVO_CONVERT = commandPath("convertCommand.ts");
  process.env.TAVO_WORD_PAGE = join(pagesFolder, "wordPage.js");
  process.env.TAVO_FILL_FORM = commandPath("fillFormCommand.ts");
  process.env.TAVO_CHANGE_TEXTS = commandPath("changeTextsCommand.ts");
  process.env.TAVO_CHANGE_CELLS = commandPath("changeCellsCommand.ts");
  process.env.TAVO_UNSAVED_EDITS = join(dataDirectory, UNSAVED_EDITS_FOLDER);

  return {
    routes(api) {
      handle(api, discoverSkillFiles, async ({ workspacePath = null }) => {
        // A path that was left out has become null by now and stands for no workspace. Anything
        // else that is not a string is refused before discovery begins.
        if (workspacePath !== null && typeof workspacePath !== "string") {
          throw new ApiFailure("INVALID_PARAMS", "workspacePath must be a string or null");
        }
        const { SkillDiscoveryService } = await import("./SkillDiscoveryService.ts");
        const discovery = new SkillDiscoveryService(home, builtinFolder, edition);
        return failingAs("SKILL_DISCOVERY_ERROR", async () => {
          // Has to pass before discovery starts. Its failure goes through `failingAs` as well.
          await checkReachable(workspacePath);
          return discovery.discover(workspacePath);
        });
      });
      handle(api, downloadSkill, async ({ url }) => {
        const { downloadPackage } = await import("./downloadPackage.ts");
        // A build may lack either service. With none left, `downloadPackage` refuses every
        // address.
        const sources = [build.services.skillHub, build.services.site].filter(
          (source) => source !== undefined,
        );
        return downloadPackage(url, sources, fetch);
      });
    },

    tools: {
      group: "skills",
      async provider(run) {
        const { createSkillTools } = await import("./skillTools.ts");
        const { createSkillProposeTool } = await import("./skillProposeTool.ts");
        // Either list can be empty: a run without usable catalogue entries gets no tools for
        // reading, and one without a workspace or in a scratch folder gets none for proposing.
        return [...createSkillTools(run), ...(await createSkillProposeTool(home, run))];
      },
    },

    async history(run) {
      await adoptFormerSkills(home, run.request.workspacePath);
      const { skillHistoryExtension } = await import("./skillHistoryExtension.ts");
      const folders = skillSourceFolders(home, run.request.workspacePath, builtinFolder).map(
        ([, folder]) => folder,
      );
      const { SkillTurnHistory } = await import("./SkillTurnHistory.ts");
      const keeping = (history: SkillTurnHistory) => ({
        extensions: [skillHistoryExtension(history, folders)],
        prompt: [],
      });
      // The run itself shares its history with `skill_manage`, while a child run gets a new one.
      // The extension finishes its history when its session shuts down, so a shared one would be
      // finished by the child while the parent may still be working.
      return { ...keeping(await historyOf(run)), forChild: () => keeping(new SkillTurnHistory(home)) };
    },

    async manageTool(run, folder) {
      const { SkillFileService } = await import("./SkillFileService.ts");
      const { createSkillManageTool } = await import("./skillManageTool.ts");
      return createSkillManageTool(
        new SkillFileService(folder, await historyOf(run), {
          catalog: run.request.skillCatalog ?? [],
          builtinFolder,
        }),
      );
    },
  };
}
