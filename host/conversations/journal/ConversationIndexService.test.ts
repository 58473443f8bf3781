/*
 * Runs the conversation index on real files in a temporary folder that is new for each test. A
 * service reads its file once and then answers from memory, so a test that must prove what was
 * stored creates a second service or reads the file itself. Backups are started by `list`, which
 * does not wait for them; therefore the tests poll for their files. The clock is passed in, so
 * that days can go by within a test.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ConversationFolders } from "../ConversationFolders.ts";
import { ConversationIndexService } from "./ConversationIndexService.ts";

let folders: ConversationFolders;
let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tavo-index-"));
  folders = new ConversationFolders(home);
  mkdirSync(folders.root);
});
afterEach(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));

/**
 * Has no `messageCount`, so restoring a backup keeps such an entry although its conversation has
 * no folder.
 */
const entry = (workspacePath: string | null = null) => ({ title: "Title", workspacePath });
const backups = () => readdirSync(folders.indexBackups).sort();

test("the first index of a day is kept for a week", async () => {
  let day = 1;
  // The clock reads `day` at each call, so this one service lives through all nine days.
  const index = new ConversationIndexService(folders, () => Date.UTC(2026, 0, day, 12));
  for (; day <= 9; day++) {
    await index.replace({ [`day-${day}`]: entry() });
    await index.list();
    await expect.poll(() => backups().at(-1)).toBe(`index.2026-01-0${day}.json`);
    // A second list on the same day, with other content, must not replace that day's copy. The
    // check of January 3 below would find `later` instead of `day-3`.
    await index.replace({ later: entry() });
    await index.list();
  }
  // Nine days made nine copies; those of January 1 and 2 are gone, and January 3 is the oldest
  // left.
  await expect.poll(backups).toHaveLength(7);
  const kept = JSON.parse(readFileSync(join(folders.indexBackups, "index.2026-01-03.json"), "utf8"));
  expect(kept).toEqual({ version: 1, entries: { "day-3": entry() } });
});

// `[]` can be parsed but has no entries, while the cut text fails to parse. Both count as damaged,
// unlike a file that does not exist.
test.each(["[]", '{"version":1,"entr', ""])(
  "a damaged index (%j) is kept, and pushes out no backup",
  async (text) => {
    writeFileSync(folders.index, text);
    const index = new ConversationIndexService(folders);
    expect(await index.list()).toEqual({ version: 1, entries: {} });
    // Reading leaves the damaged file alone. The first save sets the copy aside before it writes
    // over the file.
    await index.replace({ a: entry() });
    const copy = readdirSync(folders.root).find((name) => name.startsWith("index.json.damaged"));
    expect(readFileSync(join(folders.root, copy ?? ""), "utf8")).toBe(text);
    // Only `list` starts a backup, and the list was still empty when it was called, so not even
    // the folder was made.
    expect(readdirSync(home)).not.toContain("backups");
  },
);

test.each([
  ["damaged", (path: string) => writeFileSync(path, "\0\0\0")],
  ["missing", rmSync],
  ["missing (with its folder)", (path: string) => rmSync(dirname(path), { recursive: true, maxRetries: 5 })],
])(
  "a %s index is replaced by the newest copy that can be read, whatever the clock has done",
  async (_, spoil) => {
    // A new service for each step, so that each reads the files again and has its own fixed clock.
    const at = (date: string) => new ConversationIndexService(folders, () => Date.parse(date));
    // The clock jumps ahead to 2031 and back again. The copy from 2031 pushes out the three before
    // it, but must not push out the later one from March 4.
    const dates = ["2026-03-01", "2026-03-02", "2026-03-03", "2031-01-01", "2026-03-04"];
    for (const date of dates) {
      // The folder of a deleted one is gone.
      await at(date).merge({ [date]: entry(), deleted: { ...entry(), messageCount: 2 } });
      await at(date).list();
      await expect.poll(backups).toContain(`index.${date}.json`);
    }
    expect(backups()).toEqual(["index.2026-03-04.json", "index.2031-01-01.json"]);
    writeFileSync(join(folders.indexBackups, "index.2026-03-04.json"), "\0\0\0");
    spoil(folders.index);
    const index = at("2026-03-04");
    // The copy of March 4 is unreadable, so the one from 2031 is used, with the first four dates.
    // Its `deleted` entry has two messages but no folder, and is left out.
    expect(Object.keys((await index.list()).entries)).toEqual(dates.slice(0, 4));
    await index.merge({ new: entry() });
    // Read by another service: the first save after the loss must write the restored entries too,
    // not just the new one.
    expect(Object.keys((await at("2026-03-04").list()).entries)).toEqual([...dates.slice(0, 4), "new"]);
  },
);

test("two pages that write at once keep each other's entries", async () => {
  const index = new ConversationIndexService(folders);
  await index.replace({ old: entry(), gone: entry(), deleted: entry() });
  // All three change the same map in memory before they save it whole, so no save can bring back
  // an older state.
  await Promise.all([
    index.merge({ a: entry("/a"), old: entry("/new") }),
    index.remove("gone"),
    index.merge({ b: entry("/b") }, ["deleted"]),
  ]);
  const { entries } = await new ConversationIndexService(folders).list();
  expect(entries).toEqual({ old: entry("/new"), a: entry("/a"), b: entry("/b") });
});

test("entries that name no conversation are left out, whatever they are called", async () => {
  const index = new ConversationIndexService(folders);
  // `JSON.parse` makes `__proto__` an ordinary key, whereas an object literal would set the
  // prototype. The last two ids are valid, but their values are no records.
  const entries = JSON.parse(
    '{"a":{"workspacePath":"/a"},"__proto__":{"workspacePath":"/p"},"..":{},"index.json":{},"a/b":{},"list":[],"text":""}',
  );
  const { entries: kept } = await index.replace(entries);
  expect(Object.keys(kept)).toEqual(["a", "__proto__"]);
  const next = new ConversationIndexService(folders);
  expect(await next.workspacePathOf("__proto__")).toBe("/p");
  // This is a valid id, but no entry has it. A lookup in a plain object would find the inherited
  // member.
  expect(await next.workspacePathOf("constructor")).toBeNull();
  await next.remove("__proto__");
  expect(await next.workspacePaths()).toEqual(["/a"]);
});
