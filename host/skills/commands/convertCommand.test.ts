import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { expect, test } from "vitest";
import { Folder } from "../../../e2e/knowledge/knowledgeFiles.ts";

test("a file of a kind that it can't make is no success", () => {
  const folder = Folder.temporary();
  const command = join(import.meta.dirname, "convertCommand.ts");
  const options = { input: "<p>Offer</p>", encoding: "utf8" } as const;
  expect(spawnSync(process.execPath, [command, "-", folder.at("offer.png")], options)).toMatchObject({
    status: 1,
    stderr: expect.stringContaining("For pictures of the pages, name no target"),
  });
});
