import { join } from "node:path";
import { once } from "../../shared/once.ts";
import type { BackendToolProviderEntry } from "../agent/tools/BackendToolSpec.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { knowledgeRoutes } from "./knowledgeRoutes.ts";

/** The local knowledge base. Its code is read when a route or a tool is first called. */
export function createKnowledge(
  homeStateDirectory: string,
): HostDomain & { toolProviders: BackendToolProviderEntry[] } {
  const wiki = once(async () => {
    const { WikiService } = await import("./WikiService.ts");
    return new WikiService(join(homeStateDirectory, "knowledge"));
  });
  return {
    routes: knowledgeRoutes(wiki),
    toolProviders: [
      {
        group: "knowledge",
        provider: async () => (await import("./tools/knowledgeTools.ts")).createKnowledgeTools(wiki),
      },
      { group: "wiki", provider: async () => (await import("./tools/wikiTools.ts")).createWikiTools(wiki) },
    ],
  };
}
