/*
 * Checks the permission store together with the workspace registry it feeds. All tests share one
 * store, so each ends by revoking the grant, and fake timers drive the expiry.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { usePermissionStore } from "./permissionStore.ts";
import { workspaceAuthorizations } from "./workspaceAuthorization.ts";

const store = usePermissionStore.getState();

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  // Revoking comes before the real timers return, so that the pending expiry timer is cleared on
  // the clock that made it.
  store.revokePermission("D:/proj");
  vi.useRealTimers();
});

test.each([
  ["D:/proj", true],
  ["D:\\proj//src\\a.txt", true],
  ["D:/project", false],
  ["D:/proj/../secrets", false],
  ["D:/other/../proj/a.txt", true],
])("a grant for D:\\proj\\ covers %s: %s", (path, isCovered) => {
  store.grantPermission("D:\\proj\\", ["read"], "always");
  expect([store.hasPermission(path, "read"), store.hasPermission(path, "write")]).toEqual([isCovered, false]);
});

test("a folder is registered with what its grant allows, until the grant ends", () => {
  const registered = () => [workspaceAuthorizations.paths(), workspaceAuthorizations.writablePaths()];
  store.grantPermission("D:/proj", ["read", "write"], "24h");
  expect(registered()).toEqual([["d:/proj"], ["d:/proj"]]);
  store.grantPermission("D:/proj", ["read"], "24h");
  // One millisecond short of 24 hours (86,400,000 ms): the second grant has replaced the first, so
  // only reading is left.
  vi.advanceTimersByTime(86_399_999);
  expect(registered()).toEqual([["d:/proj"], []]);
  vi.advanceTimersByTime(1);
  expect([registered(), store.hasPermission("D:/proj", "read")]).toEqual([[[], []], false]);
});

test("a request that a newer one replaces is refused; one that a grant covers asks nobody", async () => {
  store.grantPermission("D:/proj", ["write"], "session");
  // "shell" needs execute, which the grant lacks, so it waits until "workspace" replaces it.
  // "file-write" is covered and leaves "workspace" open.
  const answers = [
    store.requestPermission("shell", "D:/proj"),
    store.requestPermission("workspace"),
    store.requestPermission("file-write", "D:/proj/a.txt"),
  ];
  store.resolvePending(true);
  expect(await Promise.all(answers)).toEqual([false, true, true]);
});
