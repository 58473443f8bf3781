import type { ProjectRegistryItem } from "../../../shared/api/projects.ts";
import type { PageStorage } from "../storage/pageStorage.ts";
import { RetryingTask } from "../storage/RetryingTask.ts";
import { mergeChanges, mergeProjects, type Projects, readProjects } from "./mergeProjects.ts";

const SAVE_DELAY_MS = 100;
/** Key in the page's local storage, which held the projects before the host had a registry. */
const LEGACY_KEY = "tavo-projects";

interface ProjectRegistry {
  list(): Promise<ProjectRegistryItem[]>;
  /** Replaces the whole registry. */
  replace(projects: ProjectRegistryItem[]): Promise<unknown>;
}

interface ProjectHolder {
  get(): Projects;
  set(projects: Projects): void;
}

/**
 * Keeps the page's projects and the host's registry in step. The host also registers projects itself, and a write
 * replaces the whole registry. So every save first reads the registry and merges, and nothing is saved while it can't
 * be read.
 */
export class ProjectRegistrySync {
  readonly #registry: ProjectRegistry;
  readonly #storage: PageStorage;
  readonly #page: ProjectHolder;
  readonly #save = new RetryingTask(() => this.#synchronize(), SAVE_DELAY_MS);
  /** The projects as page and registry both had them after the last synchronization. */
  #common: Projects = {};

  constructor(registry: ProjectRegistry, storage: PageStorage, page: ProjectHolder) {
    this.#registry = registry;
    this.#storage = storage;
    this.#page = page;
  }

  /** Has the page's projects stored on the host soon. To be called after every change of them. */
  changed(): void {
    if (this.#page.get() !== this.#common) this.#save.schedule();
  }

  /** Reads the registry anew and stores what the page has changed. */
  synchronize(): Promise<void> {
    this.#save.schedule();
    return this.#save.flush();
  }

  /** Stores what the page has changed. */
  flush(): Promise<void> {
    return this.#save.flush();
  }

  async #synchronize(): Promise<void> {
    const stored = readProjects(await this.#registry.list());
    const legacy = this.#readLegacyProjects();
    const ours = this.#page.get();
    const merged = mergeChanges(this.#common, ours, mergeProjects([...stored, ...legacy]));
    if (JSON.stringify(Object.values(merged)) !== JSON.stringify(stored)) {
      await this.#registry.replace(Object.values(merged));
    }
    if (legacy.length > 0) this.#storage.removeItem(LEGACY_KEY);
    const current = this.#page.get();
    this.#common = merged;
    this.#page.set(current === ours ? merged : mergeChanges(ours, current, merged));
  }

  #readLegacyProjects() {
    try {
      return readProjects(
        Object.values(JSON.parse(this.#storage.getItem(LEGACY_KEY) ?? "{}").state.projects),
      );
    } catch {
      return [];
    }
  }
}
