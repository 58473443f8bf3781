/*
 * Tests the path helpers of this folder together with the two classes that watch folders and renew
 * listings. Fake timers stand in for the real delays, so each test decides when a pending batch or
 * watch goes on. The registry gets its own function for starting a watch, and the coordinator gets
 * plain callbacks, so nothing touches the disk.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { FileChangeEvent } from "../../../shared/api/files.ts";
import { buildWorkspaceBreadcrumbs } from "./breadcrumbs.ts";
import { WorkspaceDirectoryRefreshCoordinator } from "./WorkspaceDirectoryRefreshCoordinator.ts";
import { WorkspaceDirectoryWatchRegistry } from "./WorkspaceDirectoryWatchRegistry.ts";
import { withFolderOpen } from "./withFolderOpen.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// The rows cover a file inside the workspace whose path differs in case and slashes, the workspace
// folder itself, a path on another drive, and a bare root without any names below it.
test.each([
  ["d:/work/报价/a.md", "D:\\Work", "Files=D:\\Work 报价=D:\\Work\\报价 [a.md=D:\\Work\\报价\\a.md]"],
  ["/work", "/work", "Files=/work [work=/work]"],
  ["E:\\a\\b", "D:\\work", "E:\\=E:\\ a=E:\\a [b=E:\\a\\b]"],
  ["/", "/work", "[/=/]"],
])("the way to %s from %s", (path, root, way) => {
  // The current crumb is put in brackets, so one string checks labels, targets and the mark
  // together.
  const crumbs = buildWorkspaceBreadcrumbs(path, root, "Files").map(({ label, path: target, isCurrent }) =>
    isCurrent ? `[${label}=${target}]` : `${label}=${target}`,
  );
  expect(crumbs.join(" ")).toBe(way);
});

test("of many open folders the root and the newest are watched, and each watch ends", async () => {
  const watched = new Set<string>();
  const errors: unknown[] = [];
  const registry = new WorkspaceDirectoryWatchRegistry(
    () => {},
    (error) => errors.push(error),
    undefined,
    async (path) => {
      // One folder cannot be watched; its error must reach `errors` without disturbing the other
      // watches.
      if (path === "/w/gone") throw new Error("ENOENT");
      watched.add(path);
      return async () => void watched.delete(path);
    },
  );
  const folders = Array.from({ length: 200 }, (_, index) => `/w/${index}`);
  registry.reconcile("/w", folders);
  await vi.runAllTimersAsync();
  // The limit is 128: the root and the last 127 of the 200 folders, `/w/73` to `/w/199`.
  expect([...watched]).toEqual(["/w", ...folders.slice(-127)]);
  registry.reconcile("/w", [...folders, "/w/newest"]);
  await vi.runAllTimersAsync();
  // The additional folder takes a place, so the oldest one still watched, `/w/73`, has to go.
  expect([watched.size, watched.has("/w/73"), watched.has("/w/newest")]).toEqual([128, false, true]);

  // Closed before its watch has begun, and opened again.
  registry.reconcile("/w", ["/w/a"]);
  // The three calls run before any watch has resolved. `/w/a` is still pending at the third, so it
  // is not started twice, and it is wanted again by the time its watch begins.
  registry.reconcile("/w", []);
  registry.reconcile("/w", ["/w/a", "/w/gone"]);
  await vi.runAllTimersAsync();
  expect([[...watched], errors]).toEqual([["/w", "/w/a"], [new Error("ENOENT")]]);
  registry.reconcile("/w", ["/w/b"]);
  // The watch of `/w/b` is still pending here, so it can be ended only once it has begun.
  registry.dispose();
  await vi.runAllTimersAsync();
  expect(watched.size).toBe(0);
});

test("a burst of changes reloads each listing that it concerns, once", () => {
  const reloaded: string[] = [];
  const cached = ["D:\\w", "D:\\w\\a", "D:\\w\\b"];
  const coordinator = new WorkspaceDirectoryRefreshCoordinator(
    "D:\\w",
    () => cached,
    (path) => reloaded.push(path),
  );
  const tell = (type: "create" | "change", path: string, overflow = false) =>
    coordinator.notify({ type, path, paths: [path], changes: [{ type, path }], overflow } as FileChangeEvent);
  const settle = () => {
    vi.runAllTimers();
    // Returns the reloaded paths and empties the list, so that each expectation sees only its own
    // batch.
    return reloaded.splice(0);
  };
  tell("change", "D:\\w\\a\\offer.xlsx");
  expect(settle()).toEqual([]);
  for (const name of ["1", "2", "3"]) tell("create", `d:/W/a/${name}`);
  tell("create", "D:\\w\\b");
  // Three files in one folder give one reload. Creating `b` concerns its parent and, since `b` is
  // cached, `b` itself.
  expect(settle()).toEqual(["D:\\w\\a", "D:\\w", "D:\\w\\b"]);
  tell("create", "D:\\w", true);
  expect(settle()).toEqual(cached);
  // The root is marked and its timer runs when `dispose` is called, so no reload may follow.
  tell("create", "D:\\w\\x");
  coordinator.dispose();
  expect(settle()).toEqual([]);
});

test("a folder is opened with those on the way to it, and counts as opened last", () => {
  const open = withFolderOpen(["D:\\w\\b", "D:\\w\\a"], "D:\\w", "d:/w/b/报价");
  // `b` was open already, but it lies on the way and so moves behind `a`. The new paths take the
  // root's spelling, not that of `d:/w/b`.
  expect(open).toEqual(["D:\\w\\a", "D:\\w\\b", "D:\\w\\b\\报价"]);
  expect(withFolderOpen(["/w/a"], "/w", "/w")).toEqual(["/w/a"]);
});
