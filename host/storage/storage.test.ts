/*
 * Runs the storage classes on real files and judges them mostly by what is on disk afterwards.
 * Before each test, a new temporary folder, a path in it and an empty `JsonDocumentStore` are set
 * up, and the folder is deleted afterwards, so tests share no state. Where a test needs a program
 * start, it makes a second store or a new `GuardedFiles` for the same path, because the first one
 * still holds what it has read.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { isRecord } from "../../shared/isRecord.ts";
import { GuardedFiles } from "./GuardedFiles.ts";
import { JsonDocumentStore } from "./JsonDocumentStore.ts";
import { AtomicJsonFileWriter, SynchronousAtomicJsonFileWriter } from "./jsonFileWriters.ts";
import { UserDataPathPolicy } from "./UserDataPathPolicy.ts";

let folder: string;
let path: string;
let store: JsonDocumentStore;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tavo-storage-"));
  path = join(folder, "state.json");
  store = new JsonDocumentStore();
});
afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

const onDisk = () => JSON.parse(readFileSync(path, "utf8"));

test("changes follow each other, and one that fails changes nothing", async () => {
  const add = (name: string) => store.update(path, [] as string[], (names) => names.push(name));
  // Enters the queue first, since the two `add` calls only happen when the array below is built.
  // Its push goes to a parsed copy that is dropped with the error, so "a" is added to an empty
  // list. `allSettled` reports in the order of the array, not of the queue.
  const failing = store.update(path, [] as string[], (names) => {
    names.push("never");
    throw new Error("no");
  });
  const results = await Promise.allSettled([add("a"), failing, add("b")]);
  expect(results.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"]);
  expect(onDisk()).toEqual(["a", "b"]);
});

test("an update that changes nothing writes nothing, unless the last write has failed", async () => {
  const look = () => store.update(path, [] as string[], () => {});
  await store.write(path, ["a"]);
  // Changed behind the store's back as a marker: the cached text still equals `stored`, so a
  // needless write would show by bringing back ["a"].
  writeFileSync(path, '["touched"]');
  await look();
  expect(onDisk()).toEqual(["touched"]);
  rmSync(path);
  // A folder that isn't empty can't be replaced by a file, so the next write fails.
  mkdirSync(join(path, "in the way"), { recursive: true });
  await expect(store.write(path, ["b"])).rejects.toThrow();
  rmSync(path, { recursive: true, maxRetries: 5 });
  // The failed write left ["b"] as the cached text but `stored` undefined. The two differ, so even
  // an update without a change writes.
  await look();
  expect(onDisk()).toEqual(["b"]);
});

test("what a caller does to a document stays with him", async () => {
  const fallback = { list: ["a"] };
  const document = await store.read(path, fallback);
  document.list.push("b");
  fallback.list.push("c");
  expect(await store.read(path, {})).toEqual({ list: ["a"] });
  // Reading caches the fallback but creates no file.
  expect(readdirSync(folder)).toEqual([]);

  const writing = store.write(path, document);
  // Comes before the write is awaited: the text was made during the call, so "c" must not reach
  // the file.
  document.list.push("c");
  await writing;
  expect(onDisk()).toEqual({ list: ["a", "b"] });
});

test("a damaged document reads as missing, and is kept when a new one takes its place", async () => {
  writeFileSync(path, '{"half');
  expect(await store.read(path, {})).toEqual({});
  await store.write(path, { new: true });
  expect(onDisk()).toEqual({ new: true });
  // The copy's name contains the time, so it is found as the one that isn't the document.
  const kept = readdirSync(folder).find((name) => name !== "state.json") as string;
  expect(readFileSync(join(folder, kept), "utf8")).toBe('{"half');
});

test("a document that a crash left as its backup is found", async () => {
  await store.write(path, { saved: true });
  renameSync(path, `${path}.bak`);
  expect(await new JsonDocumentStore().read(path, {})).toEqual({ saved: true });
});

test("a document that cannot be read now is not taken for missing", async () => {
  // A folder in the file's place is unreadable for every user, root too.
  const blocked = join(folder, "blocked.json");
  // Writing a file below `blocked` turns that path into a folder.
  await store.write(join(blocked, "inside.json"), {});
  await expect(store.update(blocked, {}, () => {})).rejects.toThrow("EISDIR");
  rmSync(blocked, { recursive: true, maxRetries: 5 });
  writeFileSync(blocked, '{"saved":true}');
  // The failed load cached nothing, neither the fallback nor the error, so the same store reads
  // the file anew.
  expect(await store.read(blocked, {})).toEqual({ saved: true });
});

test("writers keep form and order, and leave nothing else behind", async () => {
  const writer = new AtomicJsonFileWriter(path, { indentation: 0, trailingNewline: true, mode: 0o600 });
  const value = { count: 1 };
  const first = writer.write(value);
  value.count = 2;
  await Promise.all([first, writer.write(value)]);
  expect(readFileSync(path, "utf8")).toBe('{"count":2}\n');

  // Its parent is a file, so both writers must fail, and leave no partial file.
  const impossible = join(path, "below-a-file.json");
  expect(() => new SynchronousAtomicJsonFileWriter(impossible).write({})).toThrow();
  await expect(new AtomicJsonFileWriter(impossible).write({})).rejects.toThrow();
  expect(readdirSync(folder)).toEqual(["state.json"]);
});

test.each([
  [{ TAVOAGENT_DATA_DIR: " data " }, "linux", resolve("data")],
  [{ TAVOAGENT_DATA_DIR: "  ", XDG_CONFIG_HOME: "/config" }, "linux", "/config/TavoAgent"],
  [{}, "linux", "/home/li/.config/TavoAgent"],
  [{}, "darwin", "/home/li/Library/Application Support/TavoAgent"],
] as const)("with %j on %s the user's data lies in %s", (env, platform, directory) => {
  const paths = new UserDataPathPolicy(env, () => "/home/li", platform);
  expect(paths.resolve()).toBe(directory);
  expect(paths.projectRegistryPath()).toBe("/home/li/.tavo/projects.json");
});

test("a guarded file that is damaged or gone is replaced by its newest copy, and the user is told once", async () => {
  const folders = join(folder, "data");
  // Stands for a program start. `add` restores synchronously, so the file can be checked right
  // after.
  const guard = () => {
    const files = new GuardedFiles(folders);
    files.add("tasks", path, isRecord);
    return files;
  };
  writeFileSync(path, '{"a":1}');
  // `add` doesn't wait for its copy; `stop` does, so the copy exists before the file is spoiled.
  await guard().stop();
  for (const spoil of [
    () => writeFileSync(path, '{"a'),
    () => writeFileSync(path, "[]"),
    () => rmSync(path),
  ]) {
    spoil();
    // Noted before `guard` puts the file back. Only a file that was there can be set aside, so
    // only then is there a `keptAt`.
    const isThere = existsSync(path);
    const files = guard();
    expect(onDisk()).toEqual({ a: 1 });
    const [told] = files.commands.restored_files();
    expect(told).toMatchObject({ content: "tasks", copyOf: new Date().toISOString().slice(0, 10) });
    expect(existsSync(told?.keptAt ?? "")).toBe(isThere);
    expect(files.commands.restored_files()).toEqual([]);
    await files.stop();
  }

  // Without copies, the damaged file is still renamed and reported, but nothing takes its place.
  rmSync(folders, { recursive: true, maxRetries: 5 });
  writeFileSync(path, "{");
  const files = guard();
  expect(existsSync(path)).toBe(false);
  expect(files.commands.restored_files()).toMatchObject([{ copyOf: undefined }]);
});
