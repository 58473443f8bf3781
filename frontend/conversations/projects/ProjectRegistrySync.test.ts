/*
 * Runs the synchronization against a registry, a storage and a page that live in memory. Fake
 * timers let the save delay and the retries pass at once. Each test changes one side or both and
 * then compares the project ids, in order, on page and host.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ProjectRegistryItem } from "../../../shared/api/projects.ts";
import type { Projects } from "./mergeProjects.ts";
import { ProjectRegistrySync } from "./ProjectRegistrySync.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * The last character of the id becomes `createdAt`, so p1 sorts before p2 in merged results, which
 * put the oldest first.
 */
const project = (id: string, folder = `/work/${id}`, updatedAt = 1) => ({
  id,
  name: id,
  workspacePath: folder,
  archived: false,
  createdAt: Number(id.at(-1)),
  updatedAt,
  lastActiveAt: 1,
});

function start({ stored = [] as ProjectRegistryItem[], legacy = "" } = {}) {
  const registry = {
    stored,
    isReadable: true,
    // Reads the switch at each call, so a test can make the registry fail and recover midway.
    list: async () => {
      if (!registry.isReadable) throw new Error("unreadable");
      return registry.stored;
    },
    replace: async (projects: ProjectRegistryItem[]) => {
      registry.stored = projects;
    },
  };
  const values = new Map(legacy ? [["tavo-projects", legacy]] : []);
  const storage = {
    getItem: (name: string) => values.get(name) ?? null,
    setItem: (name: string, value: string) => void values.set(name, value),
    removeItem: (name: string) => void values.delete(name),
  };
  const page = { projects: {} as Projects };
  const sync = new ProjectRegistrySync(registry, storage, {
    get: () => page.projects,
    set: (projects) => {
      page.projects = projects;
    },
  });
  // Replaces the page's projects and then reports it, the order `changed` relies on, since it
  // compares the current projects with the last common ones.
  const change = (projects: Projects) => {
    page.projects = projects;
    sync.changed();
  };
  const ids = () => ({ page: Object.keys(page.projects), host: registry.stored.map(({ id }) => id) });
  return { registry, values, page, sync, change, ids };
}

test("a registry that cannot be read is never replaced; the page's changes are added once it can", async () => {
  const { registry, sync, change, page, ids } = start({ stored: [project("p1"), project("p2")] });
  registry.isReadable = false;
  await expect(sync.synchronize()).rejects.toThrow("unreadable");
  change({ ...page.projects, p3: project("p3") });
  // Time enough for the scheduled save to run. Reading fails before `replace` is reached, so the
  // host keeps its two projects.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(ids().host).toEqual(["p1", "p2"]);

  registry.isReadable = true;
  await vi.advanceTimersByTimeAsync(30_000);
  // No synchronization had succeeded, so the common state was still empty: p3 counts as added by
  // the page, and p1 and p2 come from the host.
  expect(ids()).toEqual({ page: ["p1", "p2", "p3"], host: ["p1", "p2", "p3"] });
});

test("what the host registers meanwhile stays, and what the page deleted stays deleted", async () => {
  const { registry, sync, change, page, ids } = start({ stored: [project("p1"), project("p2")] });
  await sync.synchronize();
  registry.stored = [...registry.stored, project("p3")];
  // p1 is in the common state but no longer on the page, which makes it a deletion. p3 is in
  // neither, so the host's record is taken.
  const { p1: _, ...others } = page.projects;
  change(others);
  await sync.flush();
  expect(ids()).toEqual({ page: ["p2", "p3"], host: ["p2", "p3"] });
});

test("projects of an old version are merged in once: the latest one of each folder stays", async () => {
  // Both spellings of the folder count as one. p1 was updated at 5 and p2 at 3, so p1 stays and p2
  // goes.
  const old = { state: { projects: { p1: project("p1", "D:\\Data\\", 5), p4: project("p4") } }, version: 1 };
  const { values, sync, ids } = start({
    stored: [project("p2", "d:/data", 3), project("p3")],
    legacy: JSON.stringify(old),
  });
  await sync.synchronize();
  expect(ids()).toEqual({ page: ["p1", "p3", "p4"], host: ["p1", "p3", "p4"] });
  // The old entry is removed after the merge, so a later synchronization can't bring its projects
  // back.
  expect(values.size).toBe(0);
});
