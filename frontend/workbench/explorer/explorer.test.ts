import { expect, test } from "vitest";
import { DirectoryListings } from "./DirectoryListings.ts";
import { fitHeadCount, splitMiddleEllipsis } from "./middleEllipsis.ts";
import { WorkspaceTreeDataAdapter } from "./WorkspaceTreeDataAdapter.ts";

const entry = (path: string, isDirectory = true) => ({
  name: path.split("/").at(-1) ?? "",
  path,
  isDirectory,
});

test("a folder is listed once for all who ask, and again after a change that came meanwhile", async () => {
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  const listings = new DirectoryListings(async (path) => {
    asked.push(path);
    await new Promise<void>((resolve) => answers.push(resolve));
    if (path === "/locked") throw new Error("EACCES");
    const entries = [entry(`${path}/${asked.length}`), entry(`${path}/~$报价.xlsx`, false)];
    return { entries, total: 2, truncated: false };
  });
  const names = () =>
    listings
      .getSnapshot()
      .entries.get("/w")
      ?.map(({ name }) => name);

  const both = [listings.loadDirectory("/w"), listings.loadDirectory("/w", true)];
  const refreshed = listings.refreshDirectory("/w");
  expect(asked).toEqual(["/w"]);
  answers.shift()?.();
  expect([await Promise.all(both), names()]).toEqual([["loaded", "loaded"], ["1"]]);
  await expect.poll(() => answers.length).toBe(1);
  answers.shift()?.();
  await refreshed;
  expect([asked.length, names()]).toEqual([2, ["2"]]);

  const locked = listings.loadDirectory("/locked");
  answers.shift()?.();
  expect([await locked, listings.getSnapshot().failures.get("/locked"), names()]).toEqual([
    "failed",
    "EACCES",
    ["2"],
  ]);
});

test("only what is open becomes nodes, and an empty folder cannot be opened", () => {
  const root = [
    entry("/w/open"),
    entry("/w/closed"),
    entry("/w/empty"),
    entry("/w/new"),
    entry("/w/a", false),
  ];
  const listed = new Map([
    ["/w/open", [entry("/w/open/b", false)]],
    ["/w/closed", [entry("/w/closed/c", false)]],
    ["/w/empty", []],
  ]);
  const children = (all?: boolean) =>
    WorkspaceTreeDataAdapter.build(root, listed, new Set(), new Set(["/w/open"]), all).map((node) =>
      node.children?.map(({ name }) => name),
    );
  expect(children()).toEqual([["b"], [], undefined, [], undefined]);
  expect(children(true)).toEqual([["b"], ["c"], undefined, [], undefined]);
});

test.each([
  ["report.final.docx", "report.fi", "nal.docx"],
  ["archive.tar.gz", "archiv", "e.tar.gz"],
  [".gitignore", ".g", "itignore"],
  ["notes.verylongextension", "notes.verylonge", "xtension"],
  ["Müller GmbH & Co. KG Import-Export", "Müller GmbH & Co. KG Impor", "t-Export"],
  ["Makefile", "Makefile", ""],
])("%s keeps its end: %s…%s", (name, head, tail) => {
  expect(splitMiddleEllipsis(name, 8)).toEqual({ head, tail });
});

test("as much of a text as fits", () => {
  const measure = (text: string) => text.length * 10;
  expect([0, 9, 35, 500].map((room) => fitHeadCount("report", room, "", measure))).toEqual([0, 0, 3, 6]);
});
