import { join } from "node:path";
import { once } from "../../shared/once.ts";
import type { BackendToolProviderEntry } from "../agent/tools/BackendToolSpec.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { knowledgeRoutes } from "./knowledgeRoutes.ts";

/** The local knowledge base. Its code is read when a route or a tool is first called. */
export function createKnowledge(
  homeStateDirectory: string,
): HostDomain & { toolProviders: BackendToolProviderEntry[] } {
  const services = once(async () => {
    const { createKnowledgeServices } = await import("./createKnowledgeServices.ts");
    return createKnowledgeServices(join(homeStateDirectory, "knowledge"));
  });
  const wiki = async () => (await services()).wiki;
  const knowledge = async () => (await services()).knowledge;
  return {
    routes: knowledgeRoutes(wiki),
    toolProviders: [
      {
        group: "knowledge",
        provider: async () => (await import("./tools/knowledgeTools.ts")).createKnowledgeTools(knowledge),
      },
      { group: "wiki", provider: async () => (await import("./tools/wikiTools.ts")).createWikiTools(wiki) },
    ],
  };
}
