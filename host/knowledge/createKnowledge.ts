import { join } from "node:path";
import { once } from "../../shared/once.ts";
import type { BackendToolContext, BackendToolProviderEntry } from "../agent/tools/BackendToolSpec.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { knowledgeRoutes } from "./knowledgeRoutes.ts";
import { SeenPages } from "./tools/SeenPages.ts";

/** The local knowledge base. Its code is read when a route or a tool is first called. */
export function createKnowledge(
  homeStateDirectory: string,
): HostDomain & { toolProviders: BackendToolProviderEntry[] } {
  const wiki = once(async () => {
    const { WikiService } = await import("./WikiService.ts");
    return new WikiService(join(homeStateDirectory, "knowledge"));
  });
  const seenPages = new WeakMap<BackendToolContext, SeenPages>();
  const seenBy = (run: BackendToolContext) => {
    const seen = seenPages.get(run) ?? new SeenPages();
    seenPages.set(run, seen);
    return seen;
  };
  return {
    routes: knowledgeRoutes(wiki),
    toolProviders: [
      {
        group: "knowledge",
        provider: async (run) =>
          (await import("./tools/knowledgeTools.ts")).createKnowledgeTools(
            wiki,
            seenBy(run),
            run.workspacePath,
          ),
      },
      {
        group: "wiki",
        provider: async (run) =>
          (await import("./tools/wikiTools.ts")).createWikiTools(wiki, seenBy(run), run.workspacePath),
      },
    ],
  };
}
