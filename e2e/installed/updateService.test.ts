import { execFileSync } from "node:child_process";
import { generateKeyPairSync, randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { systemTar } from "../../desktop/system/runProcess.ts";
import { UpdateService } from "../../host/update/UpdateService.ts";
import { ARCHIVE, DESCRIPTION, TestFeed } from "./support/TestFeed.ts";

let root: string;
let feed: TestFeed;
let events: [name: string, payload: unknown][];

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), "tavo-update-"));
  mkdirSync(join(root, "versions", "1.9.0"), { recursive: true });
  writeFileSync(join(root, "current"), "1.9.0\n");
  feed = await TestFeed.start();
  events = [];
});
afterEach(() => {
  feed.stop();
  rmSync(root, { recursive: true, maxRetries: 5 });
});

function startService({ silenceLimitMs = 60_000, checkTimeoutMs = 60_000 } = {}): UpdateService {
  const { address, publicKey } = feed;
  const { platform, arch } = process;
  return new UpdateService({
    program: join(root, "versions", "1.9.0"),
    feed: { address, publicKey, platform, arch, fetch, silenceLimitMs },
    emitEvent: (name, payload) => events.push([name, payload]),
    quit: () => {},
    start: { args: [], env: {} },
    checkTimeoutMs,
  });
}

function archiveOf(version: string): Buffer {
  const folder = mkdtempSync(join(root, "content-"));
  writeFileSync(join(folder, "package.json"), JSON.stringify({ version }));
  writeFileSync(join(folder, "bulk"), randomBytes(200_000));
  return execFileSync(systemTar(), ["-czf", "-", "-C", folder, "."]);
}

const names = () => events.map(([name]) => name);
const versions = () => readdirSync(join(root, "versions")).sort();
const current = () => readFileSync(join(root, "current"), "utf8").trim();

test("a newer version is downloaded once, and installed only at the end", async () => {
  const archive = archiveOf("1.10.0");
  feed.offer("v1.10.0", archive, { releaseDate: "2027-01-05", releaseNotes: ["a", "list"] });
  const service = startService();
  expect(await service.checkForUpdates()).toEqual({
    currentVersion: "1.9.0",
    hasUpdate: true,
    latestVersion: "1.10.0",
    releaseDate: "2027-01-05",
  });
  await service.checkForUpdates();
  await service.downloadUpdate();
  expect(events.findLast(([name]) => name === "update:download-progress")?.[1]).toMatchObject({
    downloaded: archive.length,
    percent: 100,
  });
  expect([current(), ...versions()]).toEqual(["1.9.0", "1.10.0", "1.9.0"]);

  // A page that was loaded anew has forgotten it.
  expect(service.downloadedUpdate).toEqual({ version: "1.10.0", releaseDate: "2027-01-05" });
  events = [];
  await service.checkForUpdates();
  expect(names()).toEqual(["update:checking", "update:available", "update:downloaded"]);
  expect(feed.asked.filter((name) => name === ARCHIVE)).toHaveLength(1);
  await service.stop();
  expect(current()).toBe("1.10.0");
});

const sending = (answer: (response: ServerResponse) => unknown) => () => feed.files.set(ARCHIVE, answer);
const endlessly = (response: ServerResponse) =>
  response.write(Buffer.alloc(65_536), (gone) => gone || endlessly(response));

test.each<[string, (archive: Buffer) => unknown, RegExp]>([
  [
    "another key's signature",
    (archive) => feed.offer("2.0.0", archive, {}, generateKeyPairSync("ed25519").privateKey),
    /signature is not valid/,
  ],
  ["another platform's file", (archive) => feed.offer("2.0.0", archive, { platform: "aix" }), /is not for/],
  ["a version that is a path", (archive) => feed.offer("../../3.0.0", archive), /incomplete/],
  ["an archive of another version", () => feed.offer("2.0.0", archiveOf("1.0.0")), /holds 1.0.0/],
  [
    "a changed archive",
    (archive) => feed.files.set(ARCHIVE, Buffer.from(archive).fill(7, 4, 8)),
    /not the one/,
  ],
  ["an endless archive", sending(endlessly), /larger than/],
  ["an endless description", () => feed.files.set(DESCRIPTION, endlessly), /larger than/],
  ["a missing description", () => feed.files.delete(DESCRIPTION), /404/],
  ["a missing archive", () => feed.files.delete(ARCHIVE), /404/],
  [
    "a feed that breaks off",
    sending((response) => response.write("x", () => response.destroy())),
    /terminated|failed/,
  ],
  ["a feed that falls silent", sending((response) => response.write("x")), /stopped answering/],
])("%s installs nothing, the page is told, and the next check works", async (name, spoil, message) => {
  const archive = archiveOf("2.0.0");
  feed.offer("2.0.0", archive);
  spoil(archive);
  const service = startService(name.includes("silent") ? { silenceLimitMs: 3000 } : {});
  await service.checkForUpdates().catch(() => {});
  await expect
    .poll(() => events.at(-1))
    .toEqual(["update:error", { message: expect.stringMatching(message) }]);
  expect(() => service.installUpdate()).toThrow("No update has been downloaded");
  await service.stop();
  expect([current(), ...versions()]).toEqual(["1.9.0", "1.9.0"]);

  feed.offer("2.0.0", archive);
  await service.checkForUpdates();
  await expect.poll(names).toContain("update:downloaded");
});

test("an update that the disk has no room for is not begun", async () => {
  feed.offer("2.0.0", archiveOf("2.0.0"), { size: 2 ** 50 });
  await startService().checkForUpdates();
  await expect.poll(() => events.at(-1)).toMatchObject(["update:error", { code: "files.tooLittleRoom" }]);
  expect(feed.asked).not.toContain(ARCHIVE);
});

test.each(["1.9.0", "1.8.12", "1.9.0-beta.1"])("version %s is no update for 1.9.0", async (version) => {
  feed.offer(version, archiveOf(version));
  const answer = await startService().checkForUpdates();
  expect(answer).toMatchObject({ hasUpdate: false, latestVersion: version });
  expect(names()).toEqual(["update:checking", "update:not-available"]);
});

test("a check that takes too long goes on, and no second one starts beside it", async () => {
  feed.files.set(DESCRIPTION, () => {});
  feed.files.set(`${DESCRIPTION}.sig`, () => {});
  const service = startService({ checkTimeoutMs: 50 });
  await expect(service.checkForUpdates()).rejects.toThrow("Update check timed out");
  await expect(service.checkForUpdates()).rejects.toThrow("Update check already in progress");
});

test("a start removes leftovers and old versions, but not the one before its own", async () => {
  for (const name of [".incoming-x/unpacked", "1.2.0", "1.8.2", "1.8.10", "2.0.0"]) {
    mkdirSync(join(root, "versions", name), { recursive: true });
  }
  await startService()
    .checkForUpdates()
    .catch(() => {});
  expect(versions()).toEqual(["1.8.10", "1.9.0", "2.0.0"]);
});

test("an old version that can't be removed yet keeps no other", async () => {
  // Too long to be renamed, as on Windows a version from which a program still runs.
  const stuck = `1.1.0-${"a".repeat(245)}`;
  for (const name of [stuck, "1.2.0", "1.8.10"]) mkdirSync(join(root, "versions", name));
  await startService()
    .checkForUpdates()
    .catch(() => {});
  expect(versions()).toEqual([stuck, "1.8.10", "1.9.0"]);
});
