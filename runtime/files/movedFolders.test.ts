import { afterEach, expect, test } from "vitest";
import { formerPathsOf, setMovedFolders, withMovedFolders } from "./movedFolders.ts";

afterEach(() => setMovedFolders([]));

const WINDOWS = { from: "C:\\Users\\old", to: "D:\\Users\\李 明$1" };
const LINUX = { from: "/home/li", to: "/Users/wang" };

test.each([
  [WINDOWS, "C:\\Users\\old\\a.xlsx", "D:\\Users\\李 明$1\\a.xlsx"],
  [WINDOWS, "Saved:\nC:\\Users\\Old", "Saved:\nD:\\Users\\李 明$1"],
  [WINDOWS, "project::c:/users/old/shop::quote", "project::d:/users/李 明$1/shop::quote"],
  [WINDOWS, "ls '/c/Users/old/shop'", "ls '/D/Users/李 明$1/shop'"],
  [WINDOWS, "C:\\Users\\older\\a C:\\Users\\old.PC\\a", undefined],
  [
    LINUX,
    "[Attachment: `/home/li/a b.pdf`]\n/home/li/c",
    "[Attachment: `/Users/wang/a b.pdf`]\n/Users/wang/c",
  ],
  [LINUX, "/home/lili /home/li-2/a /mnt/home/li/a", undefined],
])("after a move of %j the stored %j is read as %j", (folder, text, read = text) => {
  setMovedFolders([folder]);
  const stored = JSON.stringify({ text, inner: JSON.stringify({ text }) });
  expect(JSON.parse(withMovedFolders(stored))).toEqual({ text: read, inner: JSON.stringify({ text: read }) });
});

test("a folder that has gone elsewhere than what lies around it is found, and so are former paths", () => {
  setMovedFolders([LINUX, { from: "/home/li/data", to: "/srv/data" }]);
  expect(withMovedFolders('["/home/li/data/a","/home/li/b"]')).toBe('["/srv/data/a","/Users/wang/b"]');
  expect(formerPathsOf("/srv/data/a")).toEqual(["/home/li/data/a"]);
  expect(formerPathsOf("/srv/other")).toEqual([]);
});
