import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { useProjectStore } from "../../frontend/conversations/projects/projectStore.ts";
import { ensureDigitalHumanProject } from "../../frontend/voice/panel/digitalHumanProject.ts";
import { DIGITAL_HUMAN_AGENTS_MD } from "../../frontend/voice/panel/digitalHumanPrompt.ts";
import { TestHost } from "../support/TestHost.ts";

let host: TestHost;
let folder: string;
let rules: string;

beforeAll(async () => {
  host = await TestHost.start();
  const { apiBase, apiToken } = host;
  vi.stubGlobal("window", Object.assign(new EventTarget(), { __TAVOAGENT_CONFIG__: { apiBase, apiToken } }));
  folder = join(host.home, "Documents", "Tavo", "Projects", "数字人");
  rules = join(folder, "AGENTS.md");
});
afterAll(async () => {
  vi.unstubAllGlobals();
  await host.dispose();
});

test("two questions at once get one project with its rules, also after it was archived", async () => {
  for (const _round of [1, 2]) {
    expect(await Promise.all([ensureDigitalHumanProject(), ensureDigitalHumanProject()])).toEqual([
      folder,
      folder,
    ]);
    const [project, ...others] = Object.values(useProjectStore.getState().projects);
    expect(others).toEqual([]);
    expect(project).toMatchObject({ name: "数字人", workspacePath: folder, archived: false });
    useProjectStore.getState().archiveProject(project?.id ?? "");
  }
  expect(readFileSync(rules, "utf8")).toBe(DIGITAL_HUMAN_AGENTS_MD);
});

test("rules of the user's own stay, and so does what cannot be read", async () => {
  writeFileSync(rules, "Answer in English");
  expect(await ensureDigitalHumanProject()).toBe(folder);
  expect(readFileSync(rules, "utf8")).toBe("Answer in English");
  rmSync(rules);
  mkdirSync(rules);
  expect(await ensureDigitalHumanProject()).toBe(folder);
  expect(statSync(rules).isDirectory()).toBe(true);
});
