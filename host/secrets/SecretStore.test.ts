/*
 * Tests the secret store on real files in a temporary folder, which is made anew before each test
 * and removed after it. Results are mostly checked by loading another store from the same path, so
 * they show what reached the disk and not just what was in memory. The cases cover a missing
 * keyring, several processes writing at once, the older file version, damaged files and failed
 * writes.
 */
import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { StringEncryption } from "../../desktop/system/StringEncryption.ts";
import { createSecrets } from "./createSecrets.ts";
import { encryptWithKey } from "./keyCipher.ts";
import { legacyMachineKey } from "./legacyMachineKey.ts";
import { SecretStore } from "./SecretStore.ts";

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tavo-secrets-"));
  path = join(folder, "secrets.json");
});
afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

/** The system's encryption, as far as the store can tell. */
const keyring: StringEncryption = {
  // Reversing is its own inverse, so "ab" is sealed as "ba" and comes back as "ab". Entries sealed
  // this way get no `iv`, by which the store tells them from those encrypted with a key.
  encrypt: (text) => Buffer.from(text).reverse(),
  decrypt: (bytes) => Buffer.from(bytes).reverse().toString(),
};

const contents = (store: SecretStore) => Object.fromEntries(store.list().map((key) => [key, store.get(key)]));

test("a keyring that stays locked for one start costs only what the user replaces or deletes then", () => {
  const before = SecretStore.load(path, keyring);
  for (const key of ["kept", "replaced", "deleted"]) before.set(key, `old ${key}`);

  // Without a keyring, decrypting an entry that has no `iv` throws, so all three names end up as
  // failed.
  const locked = SecretStore.load(path);
  expect([locked.list(), locked.failedKeys()]).toEqual([[], ["kept", "replaced", "deleted"]]);
  // This first write moves the three sealed entries to the second file, puts "replaced" into the
  // main file under the local key, and then cuts the second file down to "kept" and "deleted". The
  // delete that follows leaves only "kept" there.
  locked.set("replaced", "new");
  locked.delete("deleted");
  const stillLocked = SecretStore.load(path);
  expect([contents(stillLocked), stillLocked.failedKeys()]).toEqual([{ replaced: "new" }, ["kept"]]);

  stillLocked.adoptKeyring(keyring);
  expect(contents(stillLocked)).toEqual({ replaced: "new", kept: "old kept" });
  // Any change writes all readable secrets to the main file again, so "kept" moves back there, now
  // sealed by the keyring like the others.
  stillLocked.set("later", "x");
  expect(contents(SecretStore.load(path, keyring))).toEqual({
    replaced: "new",
    kept: "old kept",
    later: "x",
  });
});

test("programs that save at the same time lose nothing of each other", async () => {
  const writer = `
    import { SecretStore } from ${JSON.stringify(join(import.meta.dirname, "SecretStore.ts"))};
    const store = SecretStore.load(process.argv[1]);
    for (let count = 0; count < 10; count++) store.set(process.argv[2] + count, "x");`;
  // With `-e` there is no script path in `argv`, so the file's path is `argv[1]` and the name
  // prefix `argv[2]`. Three processes with ten names each make 30, which holds only because a
  // store reads the file again under the lock before it writes.
  const run = (name: string) =>
    promisify(execFile)(process.execPath, ["--input-type=module", "-e", writer, path, name]);
  await Promise.all(["a", "b", "c"].map(run));
  expect(SecretStore.load(path).list()).toHaveLength(30);
});

test("the first file version is replaced once all of it can be read", () => {
  const { ciphertext, iv } = encryptWithKey("old", legacyMachineKey());
  const write = (entries: object) => {
    const text = JSON.stringify({ version: 1, entries, ivs: { good: iv } });
    writeFileSync(path, text);
    return text;
  };
  // "short" has no `iv`, so it counts as sealed by the system and fails without a keyring. One
  // failed entry is enough to keep the load from rewriting the file.
  const damaged = write({ good: ciphertext, short: "AAAA" });
  const store = SecretStore.load(path);
  expect([contents(store), store.failedKeys()]).toEqual([{ good: "old" }, ["short"]]);
  expect(readFileSync(path, "utf8")).toBe(damaged);

  write({ good: ciphertext });
  expect(contents(SecretStore.load(path))).toEqual({ good: "old" });
  expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({ version: 2, backend: "local-key" });
});

test.each([
  ['{"version":7,"entries":{}}', "unsupported secrets file version 7"],
  ["", "failed to load secrets file"],
  ['{"version":2}', "failed to load secrets file"],
])("a file that says %j stops the load and stays", (text, message) => {
  // Version 7 is well-formed but unknown, the empty text is no JSON, and the last one has no
  // entries to list.
  writeFileSync(path, text);
  expect(() => SecretStore.load(path)).toThrow(message);
  expect(readFileSync(path, "utf8")).toBe(text);
});

test("a file that can't be read is kept under another name, and the program starts without it", async () => {
  // A folder in its place is unreadable for every user, root too.
  mkdirSync(path);
  const { secrets } = await createSecrets(folder, () => {});
  secrets.set("new", "1");
  expect(contents(SecretStore.load(path))).toEqual({ new: "1" });
  expect(readdirSync(folder)).toContainEqual(expect.stringMatching(/^secrets\.json\.damaged-/));
});

test("a change that cannot be written is reported, and saved with the next one that can", () => {
  // The wrong length makes encryption throw before the main file is written. By then the change is
  // in memory and queued, so the next `set` applies both.
  writeFileSync(join(folder, "secrets.key"), "not 32 bytes");
  const store = SecretStore.load(path);
  expect(() => store.set("first", "1")).toThrow("invalid local secret key length");
  expect(store.get("first")).toBe("1");
  rmSync(join(folder, "secrets.key"));
  store.set("second", "2");
  expect(contents(SecretStore.load(path))).toEqual({ first: "1", second: "2" });
});
