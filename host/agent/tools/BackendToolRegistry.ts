import type { ProductEditionPolicy } from "../../edition/editionPolicies.ts";
import type {
  BackendToolContext,
  BackendToolProvider,
  BackendToolProviderEntry,
  BackendToolSpec,
} from "./BackendToolSpec.ts";

/** The application's tools for one run. The product's edition decides which groups of tools there are. */
export function createAllBackendToolSpecs(
  context: BackendToolContext,
  entries: readonly BackendToolProviderEntry[],
  edition: Pick<ProductEditionPolicy, "allowsBackendToolGroup">,
): Promise<BackendToolSpec[]> {
  const allowed = entries.filter(({ group }) => edition.allowsBackendToolGroup(group));
  return new BackendToolRegistry(allowed.map(({ provider }) => provider)).createSpecs(context);
}

class BackendToolRegistry {
  readonly #providers: readonly BackendToolProvider[];

  constructor(providers: readonly BackendToolProvider[]) {
    this.#providers = providers;
  }

  /** Collects the tools and checks their names and descriptions. A wrong one is a bug, so the run fails. */
  async createSpecs(context: BackendToolContext): Promise<BackendToolSpec[]> {
    const specs = (await Promise.all(this.#providers.map((provider) => provider(context)))).flat();
    const names = new Set<string>();
    for (const { name, description } of specs) {
      if (!/^[a-z][a-z0-9_]*$/.test(name)) throw new Error(`无效的后端工具名称：${name}`);
      if (names.has(name)) throw new Error(`后端工具名称重复：${name}`);
      if (!description.trim()) throw new Error(`后端工具缺少描述：${name}`);
      names.add(name);
    }
    return specs;
  }
}
