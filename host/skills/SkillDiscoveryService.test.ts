import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createProductEditionPolicy } from "../edition/editionPolicies.ts";
import { SkillDiscoveryService } from "./SkillDiscoveryService.ts";

test.each([
  ["foreign_trade", "work", ["project own", "user jov-mail", "builtin jov-mail", "builtin pdf"]],
  ["domestic_trade", "work", ["project own", "user jov-mail", "builtin pdf"]],
  ["domestic_trade", ".", ["user jov-mail", "builtin pdf"]],
] as const)("the %s edition in the workspace %j finds %j", async (edition, workspace, expected) => {
  const home = mkdtempSync(join(tmpdir(), "tavo-discovery-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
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
  symlinkSync(join(home, "shipped/pdf"), join(home, ".tavo/skills/linked"), "junction");
  if (process.platform !== "win32") {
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
