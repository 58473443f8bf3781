/*
 * Tests skill discovery on real folders under a temporary home that is removed when the test ends.
 * One test checks which skills an edition and a workspace get, and in which order; the other
 * checks who receives skills from a folder that two workspaces once shared.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { skillActivationPolicy } from "../../shared/skills/SkillActivationPolicy.ts";
import { createProductEditionPolicy } from "../edition/editionPolicies.ts";
import { SkillDiscoveryService } from "./SkillDiscoveryService.ts";

// The edition decides only about bundled skills, so the user's own "jov-mail" stays where the
// bundled one is left out. In the workspace "." the project's skill folder is the user's, and its
// skills are listed just once, as the user's.
test.each([
  ["foreign_trade", "work", ["project own", "user jov-mail", "builtin jov-mail", "builtin pdf"]],
  ["domestic_trade", "work", ["project own", "user jov-mail", "builtin pdf"]],
  ["domestic_trade", ".", ["user jov-mail", "builtin pdf"]],
] as const)("the %s edition in the workspace %j finds %j", async (edition, workspace, expected) => {
  const home = mkdtempSync(join(tmpdir(), "tavo-discovery-"));
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }));
  for (const [path, text] of Object.entries({
    "work/.tavo/skills/own/skill.md": "own",
    ".tavo/skills/jov-mail/SKILL.md": "jov-mail",
    ".tavo/skills/.trash/gone/SKILL.md": "gone",
    "shipped/jov-mail/SKILL.md": "jov-mail",
    "shipped/pdf/SKILL.md": "pdf",
  })) {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
  }
  // If this link were followed, "user pdf" would be found too. Windows lets a user create a
  // junction without special rights; other systems ignore the type.
  symlinkSync(join(home, "shipped/pdf"), join(home, ".tavo/skills/linked"), "junction");
  if (process.platform !== "win32") {
    // The trash is itself a folder among the skills, so its main file is tried like any other.
    // Opening it fails because it is a link, a check that Windows has no flag for.
    symlinkSync(join(home, "shipped/pdf/SKILL.md"), join(home, ".tavo/skills/.trash/SKILL.md"));
  }
  const discovery = new SkillDiscoveryService(
    home,
    join(home, "shipped"),
    createProductEditionPolicy(edition),
  );
  const { groups } = await discovery.discover(join(home, workspace));
  expect(groups.map(({ source, files }) => `${source} ${files[0]?.content}`)).toEqual(expected);
});

test("skills that two workspaces had in one folder go to the first that is opened, with their switches", async () => {
  const home = mkdtempSync(join(tmpdir(), "tavo-discovery-"));
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }));
  // Both paths have six characters and no ASCII letter or digit, so the six dashes of the former
  // folder stand for either.
  const [germany, france] = ["/客户/德国", "/客户/法国"];
  const former = join(home, ".tavo/projects/------/skills/prices/SKILL.md");
  mkdirSync(dirname(former), { recursive: true });
  writeFileSync(former, "8.60");
  const discovery = new SkillDiscoveryService(home, undefined, createProductEditionPolicy("foreign_trade"));
  const find = async (workspace: string) =>
    (await discovery.discover(workspace)).groups.map(({ source, files: [file] }) => ({
      name: "prices",
      source,
      filePath: file?.path ?? "",
    }));
  const skill = { name: "prices", source: "workspace-auto" as const, filePath: former };
  const skillActivationOverrides = { [skillActivationPolicy.createKey(skill)]: false };
  const [found] = await find(germany);
  // The switch was stored under the former path and must still turn the skill off after the
  // workspace has taken it over.
  expect(found && skillActivationPolicy.isEnabled(found, { skillActivationOverrides })).toBe(false);
  expect(await find(france)).toEqual([]);
  // Looking again gives the same path, so a skill that was taken over stays where it is.
  expect(await find(germany)).toEqual([found]);
});
