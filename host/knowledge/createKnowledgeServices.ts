import { KnowledgeRepository } from "./repository/KnowledgeRepository.ts";
import { RepositoryHealth } from "./repository/RepositoryHealth.ts";
import { RepositoryIntake } from "./repository/RepositoryIntake.ts";
import { RepositorySearch } from "./repository/RepositorySearch.ts";
import { WikiVault } from "./vault/WikiVault.ts";
import { WikiService } from "./WikiService.ts";

/** The older repository, which only its own tools still use. */
export interface KnowledgeService {
  repository: KnowledgeRepository;
  intake: RepositoryIntake;
  search: RepositorySearch;
  health: RepositoryHealth;
}

export interface KnowledgeServices {
  wiki: WikiService;
  knowledge: KnowledgeService;
}

/** The wiki and the older repository over one root. Neither touches the disk before it is used. */
export function createKnowledgeServices(root: string): KnowledgeServices {
  const vault = new WikiVault(root);
  const repository = new KnowledgeRepository(vault);
  const search = new RepositorySearch(repository);
  repository.changed.on(() => {
    search.forgetPages();
    vault.invalidateReadCache();
  });
  return {
    wiki: new WikiService(vault),
    knowledge: {
      repository,
      search,
      intake: new RepositoryIntake(repository),
      health: new RepositoryHealth(repository),
    },
  };
}
