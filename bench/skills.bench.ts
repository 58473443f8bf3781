// Measures finding 300 skills, beside a server that only sends their files, and importing a package of 300 files,
// beside unpacking it.
import { fork } from "node:child_process";
import { once } from "node:events";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { skillFile, writeFiles, zipped } from "../e2e/skills/support/skillFixtures.ts";
import { buildExposingPages } from "../e2e/support/exposingPages.ts";
import { TestHost } from "../e2e/support/TestHost.ts";
import { discoverSkillFiles } from "../shared/api/skills.ts";
import { compare } from "./support/compare.ts";

const TEXT = "Quote by quantity, and name the port. 按数量报价。\n".repeat(180);

const threeHundred = (fileAt: (place: number) => [string, string]) =>
  Object.fromEntries(Array.from({ length: 300 }, (_, place) => fileAt(place)));

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

const pages = await buildExposingPages({
  skillPackages: "toolbox/skills/skillPackages.ts",
  fileSystem: "shell/desktopBridge/fileSystem.ts",
  zip: "../node_modules/@zip.js/zip.js/lib/zip-core-native.js",
});
const host = await TestHost.start({ window: "headless", args: [`--pages=${pages}`] });
const skills = join(host.home, ".tavo", "skills");
const plain = fork(new URL("./support/plainSkillServer.ts", import.meta.url), [skills]);
try {
  const [plainAddress] = (await once(plain, "message")) as [string];
  const page = await host.page();
  writeFiles(
    skills,
    threeHundred((place) => [`skill-${place}/SKILL.md`, skillFile(`skill-${place}`, TEXT)]),
  );
  await compare({
    name: "discovery of 300 skills",
    atMost: 1.5,
    rounds: 15,
    product: () => timeOf(() => host.call(discoverSkillFiles, {})),
    baseline: () => timeOf(async () => (await fetch(plainAddress)).json()),
  });

  const files = threeHundred((place) => [`part-${place % 10}/${place}.md`, TEXT]);
  const archive = zipped(host.home, { ...files, "SKILL.md": skillFile("large") }).toString("base64");
  const target = join(skills, "large");
  const timeInPage = (script: string) => {
    rmSync(skills, { recursive: true, force: true });
    return timeOf(() =>
      page.evaluate(
        `(async (bytes) => { ${script} })(Uint8Array.from(atob("${archive}"), (c) => c.charCodeAt(0)))`,
      ),
    );
  };
  await compare({
    name: "importing a package of 300 files",
    atMost: 1.5,
    product: () => timeInPage("await skillPackages.installPackage(bytes, { mayReplace: () => true });"),
    baseline: () =>
      timeInPage(`
        const target = ${JSON.stringify(target)};
        const entries = await new zip.ZipReader(new zip.Uint8ArrayReader(bytes), { useWebWorkers: false }).getEntries();
        const files = await Promise.all(entries.map(async (entry) => [entry.filename, await entry.getData(new zip.Uint8ArrayWriter())]));
        for (let part = 0; part < 10; part++) await fileSystem.mkdir(target + "/part-" + part, { recursive: true });
        const queue = files.values();
        await Promise.all([1, 2, 3].map(async () => {
          for (const [path, data] of queue) await fileSystem.writeFile(target + "/" + path, data);
        }));`),
  });
} finally {
  plain.kill();
  await host.dispose();
  rmSync(pages, { recursive: true });
}
