import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ScratchWorkspaceService } from "./ScratchWorkspaceService.ts";

let home: string;
let service: ScratchWorkspaceService;
const now = new Date(2025, 2, 7, 9, 5, 2);

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tavo-scratch-"));
  service = new ScratchWorkspaceService({
    homeDir: async () => home,
    exists: async (path) => existsSync(path),
    mkdir: async (path, options) => void (await mkdir(path, options)),
  });
});
afterEach(() => rmSync(home, { recursive: true, maxRetries: 5 }));

test("work started in the same second never shares a folder", async () => {
  const folders = await Promise.all([service.create(now), service.create(now), service.create(now)]);
  const root = join(home, ".tavo", "workspace");
  expect(folders.sort()).toEqual(["", "-01", "-02"].map((suffix) => `${root}/2025-03-07-09-05-02${suffix}`));
  expect(readdirSync(root)).toHaveLength(3);
});

test("a second without a free name is a failure", async () => {
  const root = join(home, ".tavo", "workspace");
  for (let taken = 0; taken < 100; taken++) {
    const suffix = taken === 0 ? "" : `-${String(taken).padStart(2, "0")}`;
    mkdirSync(join(root, `2025-03-07-09-05-02${suffix}`), { recursive: true });
  }
  await expect(service.create(now)).rejects.toThrow(`Unable to allocate scratch workspace under ${root}`);
});
