import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import iconv from "iconv-lite";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { showSaveDialog } from "../../shared/api/dialogs.ts";
import { removePath } from "../../shared/api/files.ts";
import { discoverSkillFiles, downloadSkill } from "../../shared/api/skills.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { StandIn } from "../support/cloud/StandIn.ts";
import { type HubSkill, serveSkillHub } from "../support/cloud/skillHubService.ts";
import { lacks } from "../support/systemPackages.ts";
import { reload, until } from "../support/TestHost.ts";
import { SkillsWindow } from "./support/SkillsWindow.ts";
import { skillFile, writeFiles, zipped } from "./support/skillFixtures.ts";

/**
 * Markdown from a stranger with an image and a fenced script. The catalogue test opens it and
 * expects neither an img nor an iframe in the dialog.
 */
const FOREIGN_TEXT = "# Tariffs\n![key](/etc/passwd)\n\n```html\n<script>alert(1)</script>\n```";
const tariffs: HubSkill = { slug: "tariffs", version: "1.9", markdown: FOREIGN_TEXT };
/**
 * With tariffs these make 49 entries, the number the catalogue test scrolls for. None of them has
 * an archive.
 */
const others = Array.from({ length: 48 }, (_, place) => ({
  slug: `other-${place}`,
  version: "1",
  markdown: "",
}));

let hub: StandIn;
let content: StandIn;
let app: SkillsWindow;
let skills: string;

beforeAll(async () => {
  [hub, content] = await Promise.all([StandIn.start(), StandIn.start()]);
  serveSkillHub(hub, content, [tariffs, ...others]);
  // The recommended list. Its first entry brings its own download address on the content server,
  // which the last test expects never to be asked. The id with capitals and a trailing space must
  // still be recognised, so that "A copy" is not shown.
  hub.route("GET", "/api/public/skills.php", { query: ["_"] }, () => [
    {
      name: "文档",
      skills: [{ id: "letters", name: "letters", download_url: `${content.url}/other-1.zip` }],
    },
    {
      name: "客户开发",
      skills: [
        { id: "Tavo-Search-Pro ", name: "A copy" },
        { id: "fairs", name: "Fairs" },
      ],
    },
  ]);
  app = await SkillsWindow.start({ TAVOAGENT_SKILL_HUB_BASE_URL: hub.url, TAVOAGENT_SITE_BASE_URL: hub.url });
  skills = app.inHome(".tavo/skills");
});
afterEach(() => expect([...hub.refusals, ...content.refusals]).toEqual([]));
afterAll(() => Promise.all([app.stop(), hub.stop(), content.stop()]));

/**
 * Starts a new chat first, so that the toolbox is opened afresh and finds what a test has just
 * written to disk.
 */
async function showSkills(view = "Available skills"): Promise<void> {
  await app.press("New chat");
  await app.openToolbox();
  await app.choose(view);
}

test("the editor keeps what its form does not hold, refuses a name that is taken, and saves in place", async () => {
  // The version shows whether saving rewrites the header: 1.10 read as a number would come back as
  // 1.1. The list in brackets would likewise lose its form.
  const original = skillFile("letter", "Dear", "description: Old\nversion: 1.10\ntags: [a, b]");
  const file = app.inHome(".agents/skills/letter/SKILL.md");
  writeFiles(join(file, ".."), { "SKILL.md": original, "forms/a.txt": "A" });
  await showSkills();
  await app.press("letter", "Edit");
  await app.dialog.getByLabel("Description").fill("New: better");
  expect(await accessibilityFaults(app.page)).toEqual([]);
  // As the agent does when it improves a skill that the user has open.
  const improved = original.replace("Dear", "Dear Sir");
  // The open form still holds "Dear". Since only the description was changed there, saving must
  // leave "Dear Sir" in the file.
  writeFileSync(file, improved);
  await app.press("Cancel", "Keep editing", "Save");
  await app.dialog.waitFor({ state: "detached" });
  // The new description needs quotes, because a colon followed by a space has a meaning of its own
  // in YAML. The saved file ends without a newline, hence the trimming.
  expect(readFileSync(file, "utf8")).toBe(improved.replace("Old", '"New: better"').trimEnd());

  // Switched off so that the rename below can be seen to carry this state over to the new name.
  await app.page.getByRole("switch", { name: "Enable letter" }).click();
  // A folder without a SKILL.md is not listed as a skill. Its name is therefore refused only on
  // saving, while "pdf" is refused as soon as it is typed.
  writeFiles(skills, { "occupied/notes.txt": "Mine" });
  await app.press("letter", "Edit");
  const name = app.dialog.getByLabel("Name", { exact: true });
  await name.fill("pdf");
  await app.see("The name “pdf” is taken");
  await name.fill("occupied");
  await app.press("Save");
  await app.see("Not saved: The name “occupied” is taken");
  await name.fill("Cover Letter");
  await app.press("Save");
  await app.button("cover-letter").waitFor();
  expect(await app.page.getByRole("switch", { name: "Enable cover-letter" }).isChecked()).toBe(false);
  expect(readFileSync(join(skills, "cover-letter/forms/a.txt"), "utf8")).toBe("A");
  // The skill came from .agents/skills, and the renamed one is written to the program's own
  // folder, so the source has to survive.
  expect(existsSync(file)).toBe(true);
});

test("what the agent has written into instructions that the user was changing can be had back", async () => {
  const original = skillFile("greeting", "Dear");
  const improved = original.replace("Dear", "Dear Sir");
  writeFiles(skills, { "greeting/SKILL.md": original });
  await showSkills();
  await app.press("greeting", "Edit");
  // Now both sides change the instructions: "Hello" in the form and "Dear Sir" on disk. The form
  // wins on saving.
  await app.dialog.getByLabel("Instructions", { exact: true }).fill("Hello");
  writeFileSync(join(skills, "greeting/SKILL.md"), improved);
  await app.press("Save");
  await app.dialog.waitFor({ state: "detached" });
  await app.press("greeting", "Change history");
  await app.dialog.getByRole("button", { name: "SKILL.md" }).click();
  await app.see("+Hello");
  await app.press("Revert this change");
  await app.told("Files restored: 1");
  // Reverting must give "Dear Sir" and not "Dear", so the history has to hold the file as it stood
  // just before the save, not as it was when the form was opened.
  expect(readFileSync(join(skills, "greeting/SKILL.md"), "utf8")).toBe(improved);
  await app.press("Close");
});

test("a skill from an older Chinese editor keeps its words when its description is changed", async () => {
  const original = skillFile("freight", "运费每箱三百欧元", "description: 海运");
  // These bytes are not valid UTF-8. The check at the end reads the file as UTF-8, so saving has
  // to convert the instructions too, although only the description was edited.
  writeFiles(join(skills, "freight"), { "SKILL.md": iconv.encode(original, "gb18030") });
  await showSkills();
  await app.see("海运");
  await app.press("freight", "Edit");
  await app.dialog.getByLabel("Description").fill("空运");
  await app.press("Save");
  await app.dialog.waitFor({ state: "detached" });
  expect(readFileSync(join(skills, "freight/SKILL.md"), "utf8")).toBe(
    original.replace("海运", "空运").trimEnd(),
  );
});

test("failures are told: of a discovery, which keeps the list, and of one uninstall among two", async () => {
  writeFiles(skills, { "first/SKILL.md": skillFile("first"), "second/SKILL.md": skillFile("second") });
  await showSkills();
  await app.button("second").waitFor();
  // Answers the next request to this route in the browser, so the host never gets it and nothing
  // changes on disk. Later requests go through again.
  const failOnce = ({ path }: { path: string }) =>
    app.page.route(
      `**${path}`,
      (request) => request.fulfill({ json: { success: false, error: { code: "X", message: "Disk busy" } } }),
      { times: 1 },
    );
  await failOnce(discoverSkillFiles);
  await showSkills();
  await app.see("Disk busy");
  await app.button("second").waitFor();
  // The built-in "pdf" is pressed as well, yet the question speaks of 2 skills, so it does not
  // count among those to uninstall.
  await app.press("Try again", "Select several", "first", "second", "pdf", "Uninstall");
  await app.see("Uninstall the 2 selected skills?");
  // Only the first removal fails. "first" therefore stays on disk, while "second" is really
  // removed.
  await failOnce(removePath);
  await app.press("Uninstall");
  // Neither stays for long.
  await Promise.all([app.told("Uninstalled 1 skill"), app.told("first: Disk busy")]);
  expect(["first", "second"].filter((name) => existsSync(join(skills, name)))).toEqual(["first"]);
});

describe.skipIf(lacks("zip", "unzip"))("packages", () => {
  // The dialog's answer must be in place before the menu entry opens it. Each call overwrites the
  // same picked.zip.
  async function importPackage(archive: Uint8Array): Promise<void> {
    writeFileSync(app.inHome("picked.zip"), archive);
    await app.willPick(app.inHome("picked.zip"));
    await app.fromMenu("Add", "Import a package");
  }

  test("a skill is exported and imported byte for byte, without its links; a conflict asks first", async () => {
    // Random bytes reveal any conversion to text, the inner SKILL.md must not be taken for the
    // skill's own, and the Chinese names must survive the archive.
    const files = {
      "SKILL.md": skillFile("报价"),
      "a/SKILL.md": skillFile("inner"),
      "模板/报价单.xlsx": randomBytes(50_000),
    };
    const folder = writeFiles(join(skills, "报价"), { ...files, ".git/HEAD": "x" });
    // The link leads to a folder that contains this skill itself, so following it would go round
    // in circles.
    symlinkSync(app.inHome(".tavo"), join(folder, "home"));
    const exported = app.inHome("out.askill");
    await showSkills();
    await app.willPick(exported, showSaveDialog);
    await app.press("报价", "Export");
    await app.told("Skill exported");
    // Exactly the three entries of `files` may be packed, without .git/HEAD and the link.
    expect(String(execFileSync("unzip", ["-t", exported])).match(/testing:.*OK/g)).toHaveLength(3);

    // Makes the overwriting visible: the file must still read "changed" while the question is
    // open, and match the export afterwards.
    writeFiles(folder, { "模板/报价单.xlsx": "changed" });
    await importPackage(readFileSync(exported));
    await app.see("“报价” already exists");
    expect(readFileSync(join(folder, "模板/报价单.xlsx"), "utf8")).toBe("changed");
    await app.press("Overwrite");
    await app.told("“报价” updated");
    for (const [path, bytes] of Object.entries(files))
      expect(readFileSync(join(folder, path))).toEqual(Buffer.from(bytes));

    // Without a name in its header the skill goes by its folder. The conflict on import shows that
    // the exported package still carries that name.
    writeFiles(join(skills, "nameless"), { "SKILL.md": "---\ndescription: Old\n---\nHow" });
    await showSkills();
    await app.willPick(exported, showSaveDialog);
    await app.press("nameless", "Export");
    await app.told("Skill exported");
    await importPackage(readFileSync(exported));
    await app.see("“nameless” already exists");
    await app.press("Cancel");
  });

  test("archives that climb out, swell, are cut off or damaged are refused, and write nothing", async () => {
    const main = { "SKILL.md": skillFile("bad") };
    // Stored without compression, so that "content" stands in the archive as plain bytes which can
    // be replaced.
    const sound = zipped(app.host.home, { ...main, "aa/x.txt": "content" }, "-0");
    // Latin-1 maps each byte to one character and back, so the rest stays intact. Both texts need
    // the same length, as "aa/x.txt" and "../x.txt" have with 8 characters, or the offsets in the
    // archive would no longer fit.
    const replaced = (text: string, by: string) =>
      Buffer.from(sound.toString("latin1").replaceAll(text, by), "latin1");
    const before = readdirSync(writeFiles(skills, { "kept/SKILL.md": skillFile("kept") }));
    await showSkills();
    // The big file has 22,020,096 zero bytes and packs very small, so its unpacked size is what
    // counts. Cutting 40 bytes removes the end record of 22 bytes, and "CONTENT" no longer matches
    // its checksum.
    for (const [archive, refusal] of [
      [replaced("aa/x.txt", "../x.txt"), "Unsafe path detected: ../x.txt"],
      [zipped(app.host.home, { ...main, big: Buffer.alloc(21 * 2 ** 20) }), 'File "big" exceeds 20MB limit'],
      [sound.subarray(0, -40), "not a valid zip"],
      [replaced("content", "CONTENT"), "not a valid zip"],
      [zipped(app.host.home, { "SKILL.md": skillFile("../up") }), "Could not resolve a skill name"],
    ] as const) {
      await importPackage(archive);
      await app.told(refusal);
    }
    expect(readdirSync(skills)).toEqual(before);
  });

  test("the catalogue is paged, searched, opened, installed from and updated", async () => {
    const cards = app.page.getByRole("list", { name: "Skill catalogue" }).getByRole("listitem");
    const search = app.page.getByLabel("Search skills");
    // Changes the object that the hub was given instead of replacing it. The archive has a folder
    // around the skill and another name in the header, but the skill must be installed under its
    // slug.
    const publish = (version: string) => {
      const archive = zipped(app.host.home, {
        "repo/SKILL.md": skillFile("Tariff Helper", "Look up", `version: ${version}`),
      });
      Object.assign(tariffs, { version, archive });
    };
    publish("1.9");
    hub.disturb("/api/skills", { code: 7, message: "Too many requests" });
    await showSkills("Browse skills");
    await app.see("Too many requests");
    await app.press("Try again");
    // Scrolling to the last card makes the list load further, until all 1 + 48 entries are there.
    await until(async () => {
      await cards.last().scrollIntoViewIfNeeded();
      return (await cards.count()) === 49;
    });

    const answerSlowSearch = hub.hold("/api/skills");
    await search.fill("other");
    // Without this wait the second text could replace the first before a request for it was sent.
    await until(() => hub.requestsTo("/api/skills").at(-1)?.query.keyword === "other");
    await search.fill("tariffs");
    await app.button("tariffs").waitFor();
    // Listens before the held answer is released, or the response could be missed. It arrives
    // after the newer search, and the single card counted below shows that it did not replace the
    // newer result.
    const slowAnswer = app.page.waitForResponse(
      (answer) => answer.request().postData()?.includes("keyword=other") === true,
    );
    answerSlowSearch();
    await (await slowAnswer).finished();
    await app.press("tariffs");
    await app.see("scanner: No risk found");
    await app.dialog.getByRole("heading", { name: "Tariffs", exact: true }).waitFor();
    expect(await app.dialog.locator("img, iframe").count()).toBe(0);
    await app.press("Close");
    expect(await cards.count()).toBe(1);

    await app.press("Install");
    await app.told('"tariffs"');
    // Compared as numbers or as text, 1.10 would come before 1.9, and no update would be offered.
    publish("1.10");
    await app.press("Trade", "Update");
    await app.told("“tariffs” updated");
    await app.button("Installed").waitFor();
    expect(readFileSync(join(skills, "tariffs/SKILL.md"), "utf8")).toBe(
      skillFile("tariffs", "Look up", "version: 1.10"),
    );

    // The user's own rates under an unchanged version number: the next update has to ask before it
    // replaces them.
    const own = skillFile("tariffs", "My own rates: 8.60", "version: 1.10");
    writeFiles(skills, { "tariffs/SKILL.md": own });
    const text = () => readFileSync(join(skills, "tariffs/SKILL.md"), "utf8");
    publish("1.11");
    await reload(app.page);
    await showSkills("Browse skills");
    await search.fill("tariffs");
    await app.press("Update", "Cancel");
    expect(text()).toBe(own);
    await app.press("Update", "Overwrite");
    await app.told("“tariffs” updated");
    expect(text()).toContain("Look up");
    await showSkills();
    await app.press("tariffs", "Change history");
    await app.dialog.getByRole("button", { name: "Updated SKILL.md" }).first().click();
    await app.press("Revert this change");
    await app.told("Files restored: 1");
    // Even after a confirmed overwrite the history gives the user's text back.
    expect(text()).toBe(own);
    await app.press("Close");

    await showSkills("Browse skills");
    await search.fill("other-47");
    await app.press("Install");
    await app.told("Server responded 404");
  });
});

test("the recommended list begins with the agent's own abilities; a foreign address in it is never fetched", async () => {
  await showSkills("Recommended");
  await app.see("Fairs");
  expect(await app.page.getByText("A copy").count()).toBe(0);
  await app.page.getByRole("button", { name: "Documents" }).click();
  await app.press("Install");
  await app.told("url must lead to one of the skill sources");
  // The host must refuse by itself, since this call does not pass through the window.
  expect(await app.host.call(downloadSkill, { url: "file:///etc/passwd" })).toMatchObject({
    error: { code: "INVALID_PARAMS" },
  });
  expect(content.requestsTo("/other-1.zip")).toEqual([]);
});
