import { cpSync, existsSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { parse } from "yaml";
import { listConversations } from "../../shared/api/conversations.ts";
import { discoverSkillFiles } from "../../shared/api/skills.ts";
import type { ConversationIndex } from "../../shared/conversation.ts";
import { getDraftsRoot, getProjectSkillsDir } from "../../shared/skills/skillFolders.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { Reply } from "../support/cloud/StandIn.ts";
import { TestCloud } from "../support/cloud/TestCloud.ts";
import { reload, until } from "../support/TestHost.ts";
import { resultsSeenBy, type ToolCall } from "../tools/support/toolCalls.ts";
import { SkillsWindow } from "./support/SkillsWindow.ts";
import { skillFile, writeFiles } from "./support/skillFixtures.ts";

let cloud: TestCloud;
let app: SkillsWindow;
let workspace: string;

beforeAll(async () => {
  cloud = await TestCloud.start();
  cloud.state.experts.push({
    name: "海关专家",
    description: { no: "text" },
    systemPrompt: "You know customs.",
  });
  app = await SkillsWindow.start(cloud.env);
  workspace = writeFiles(app.inHome("orders"), {
    ".tavo/skills/house-rules/SKILL.md": skillFile("house-rules", "The project's rules"),
  });
  writeFiles(app.host.home, {
    "secret.txt": "the-key",
    ".tavo/skills/house-rules/SKILL.md": skillFile("house-rules", "The user's rules"),
    ".tavo/skills/quote/SKILL.md": skillFile("quote", "Quote $0 at $100."),
    ".tavo/skills/quote/references/prices.md": "Panel: 8.60\n",
    ".tavo/skills/quote-letter/SKILL.md": skillFile("quote-letter"),
    ".tavo/skills/报价单/SKILL.md": skillFile("报价单", "Prices in two columns."),
  });
  symlinkSync(app.inHome("secret.txt"), app.inHome(".tavo/skills/quote/notes.md"));
});
afterEach(() => expect([...app.model.refusals, ...cloud.refusals]).toEqual([]));
afterAll(() => Promise.all([app.stop(), cloud.stop()]));

const options = () => app.page.getByRole("option");
const selected = () => app.page.getByRole("option", { selected: true }).innerText();

test('"/" offers skills, and the model gets the chosen one with its arguments', async () => {
  await app.editor.pressSequentially("/quote");
  await options().nth(1).waitFor();
  expect(await accessibilityFaults(app.page)).toEqual([]);
  await app.editor.press("ArrowUp");
  expect(await selected()).toContain("quote-letter");
  await app.editor.press("ArrowDown");
  for (const key of ["ArrowDown", "Tab", "Enter"])
    await app.editor.dispatchEvent("keydown", { key, isComposing: true });
  expect(await options().count()).toBe(2);
  await app.editor.press("Tab");
  await app.editor.locator('[data-skill-name="quote"]').waitFor();
  expect(await app.editor.getAttribute("data-placeholder")).toBe("About quote");
  await app.page.keyboard.type("panels");
  expect(await app.send()).toContain("Quote panels at $100.");
});

test("a skill with a Chinese name is called in front of a text that stands there already", async () => {
  await app.press("New chat");
  await app.editor.fill("给穆勒先生");
  await app.editor.press("Home");
  await app.editor.pressSequentially("请用/报价");
  await options().waitFor();
  await app.editor.press("Enter");
  await app.editor.locator('[data-skill-name="报价单"]').waitFor();
  await app.page.keyboard.insertText("寄");
  const request = await app.send();
  expect(request).toContain("Prices in two columns.");
  expect(request).toContain("请用 寄给穆勒先生");
});

test("the model loads a skill by itself, and gets nothing from outside its folder", async () => {
  await app.press("New chat");
  const view = (file_path?: string): ToolCall => ["skill_view", { name: "quote", file_path }];
  await app.say(
    "An offer, please",
    ["use_skill", { skill_name: "/quote", context: "lamps" }],
    view(),
    view("references/prices.md"),
    view("notes.md"),
    view("../../../secret.txt"),
    ["use_skill", { skill_name: "nothing" }],
  );
  const [loaded, overview, prices, linked, climbing, unknown] = resultsSeenBy(app.model);
  expect(loaded).toContain("Quote lamps at $100.");
  expect(JSON.parse(overview ?? "").supporting_files).toEqual(["references/prices.md"]);
  expect(prices).toContain("Panel: 8.60");
  expect(linked).toContain("escapes the skill directory");
  expect(climbing).toContain("safe relative path");
  expect(unknown).toMatch(/^Error: .*not found.*- quote: About quote/s);
});

test("published skills show whole from every source; a project's wins its name, and is off until switched on", async () => {
  const published = [
    ["playwright-core/lib/tools/skills/playwright-cli", join(workspace, ".agents/skills")],
    ["@ant-design/x-skill/skills-zh/x-card", getProjectSkillsDir(app.host.home, workspace)],
    ["@tanstack/db/skills/db-core", app.inHome(".agents/skills")],
    ["@tanstack/db/skills/db-core/live-queries", app.inHome(".tavo/agent-runtime/.memory-engine/skills")],
  ].map(([from = "", source = ""], place) => {
    const folder = join(import.meta.dirname, "../../node_modules", from);
    cpSync(folder, join(source, `skill-${place}`), { recursive: true });
    return parse(readFileSync(join(folder, "SKILL.md"), "utf8").split(/^---$/m)[1] ?? "");
  });
  await app.newChatIn(workspace);
  expect(await app.say("Hello")).not.toContain("house-rules");

  await app.openToolbox();
  const card = (name: string) =>
    app.page.getByRole("listitem").filter({ has: app.page.getByRole("button", { name, exact: true }) });
  for (const { name, description } of published) {
    expect(await card(name).locator("p").innerText()).toBe(description.trim().replace(/\s+/g, " "));
  }
  expect(await card("house-rules").innerText()).toContain("Project");
  expect(await accessibilityFaults(app.page)).toEqual([]);
  await app.page.getByRole("switch", { name: "Enable house-rules" }).click();
  await app.press("Select several", "quote-letter", "Disable", "Done");

  await app.newChatIn(workspace);
  const request = await app.say("Again", ["use_skill", { skill_name: "house-rules" }]);
  expect(request).toContain("The project's rules");
  expect(request).not.toContain("quote-letter");
  await app.press("New chat");
  expect(await app.say("/house-rules please")).toContain("The user's rules");
});

test("two conversations that start at the same moment get the skills of their own workspaces", async () => {
  const names = ["德国", "法国"];
  const { promise: bothAreSent, resolve: release } = Promise.withResolvers<void>();
  await app.page.route(`**${discoverSkillFiles.path}`, async (request) => {
    const { workspacePath } = request.request().postDataJSON();
    if (names.some((name) => workspacePath === app.inHome(name))) await bothAreSent;
    await request.continue();
  });
  const before = app.model.requests.length;
  app.model.play(["Both done"], ["Both done"]);
  for (const name of names) {
    const folder = writeFiles(app.inHome(name), { "a.txt": "" });
    writeFiles(getProjectSkillsDir(app.host.home, folder), { "own/SKILL.md": skillFile(`skill-of-${name}`) });
    await app.newChatIn(folder);
    await app.editor.fill(`Asked in ${name}`);
    await app.editor.press("Enter");
    await app.page.locator(".welcome").waitFor({ state: "detached" });
  }
  release();
  await until(() => app.model.requests.length === before + 2);
  const seen = app.model.requests
    .slice(before)
    .map(({ body }) => [...new Set(JSON.stringify(body).match(/(skill-of-|Asked in )\p{L}+/gu))].sort());
  expect(seen.sort()).toEqual(names.map((name) => [`Asked in ${name}`, `skill-of-${name}`]));
  await app.page.unrouteAll({ behavior: "wait" });
});

test("two files that the agent edits are one entry of the history, which takes both back", async () => {
  const files = ["SKILL.md", "references/prices.md"].map((path) => app.inHome(".tavo/skills/quote", path));
  const contents = () => files.map((file) => readFileSync(file, "utf8"));
  const before = contents();
  const edit = (path: string | undefined, old_text: string, new_text: string): ToolCall => [
    "edit",
    { path, old_text, new_text },
  ];
  await app.press("New chat");
  await app.say(
    "Raise the prices",
    edit(files[0], "$100", "$120"),
    edit(files[1], "8.60", "9.10"),
    edit(files[1], "9.10", "9.40"),
    edit(app.inHome(".tavo/skills/quote/missing.md"), "a", "b"),
  );
  await app.see("Updated the skill quote");

  await app.openToolbox();
  await app.press("quote", "Change history");
  await app.dialog.getByRole("button", { name: "2 files" }).click();
  for (const line of ["+Quote $0 at $120.", "-Panel: 8.60", "+Panel: 9.40"]) await app.see(line);
  expect(await app.dialog.getByRole("listitem").count()).toBe(1);
  await app.press("Revert this change");
  await app.told("Files restored: 2");
  expect(contents()).toEqual(before);
  await app.press("Close");
});

test("a proposed skill does nothing until it is accepted, and its cards settle however it ends", async () => {
  const propose = (name: string): ToolCall => [
    "skill_propose",
    { name, content: skillFile("other", `Unreviewed ${name}`), reason: "Done twice" },
  ];
  const card = (name: string) => app.page.getByRole("region", { name: `Proposed skill ${name}` });
  const draftsRoot = getDraftsRoot(app.host.home, workspace);
  const chats = app.page.getByText("Remember these").first();
  await app.newChatIn(workspace);
  await app.say("Remember these", propose("quote"), propose("packing"), propose("spam"));
  await card("spam").getByRole("button", { name: "Never propose this" }).click();
  await card("spam").getByText("Blocked").waitFor();
  expect(await app.say("And again", propose("spam"))).toContain("用户没有采纳技能「spam」");
  expect(await card("spam").count()).toBe(1);

  const skillOfTurn = async (text: string) => (await app.say(text)).split("本轮已激活技能").at(-1);
  expect(await skillOfTurn("/quote lamps")).toContain("Quote lamps");
  await card("quote").getByRole("button", { name: "Accept" }).click();
  await card("quote").getByText("Accepted").waitFor();
  expect(await skillOfTurn("/quote lamps")).toContain("Unreviewed quote");

  // Accepted in the toolbox while the conversation with its card is not loaded.
  writeFiles(join(draftsRoot, "stale"), {
    "SKILL.md": "Old",
    ".draft.json": '{"action":"create","createdAt":1,"expiresAt":2}',
  });
  // The list of conversations is stored a moment after it has changed.
  await until(async () => {
    const { data } = (await app.host.call(listConversations, {})) as { data: ConversationIndex };
    return Object.values(data.entries).some(({ title }) => title === "Remember these");
  });
  await reload(app.page);
  await app.newChatIn(workspace);
  await app.openToolbox();
  await app.press("Accept");
  await app.button("packing").waitFor();
  await until(() => !existsSync(join(draftsRoot, "stale")));
  expect(
    readdirSync(join(draftsRoot, ".trash"))
      .map((name) => name.split("-")[0])
      .sort(),
  ).toEqual(["spam", "stale"]);
  await app.press("Unblock");
  await app.button("Unblock").waitFor({ state: "detached" });
  await chats.click();
  for (const name of ["quote", "packing"]) await card(name).getByText("Accepted").waitFor();
  await app.say("Once more", propose("spam"), propose("stale"));
  for (const again of [card("spam").nth(1), card("stale")])
    await again.getByRole("button", { name: "Accept" }).waitFor();
});

test("an expert is written, bound with @, renamed with its files and uninstalled, whatever the account's list does", async () => {
  await app.openToolbox("Experts");
  await app.button("海关专家").waitFor();
  cloud.account.disturb("/api/expert/list", new Reply(500), ...Array<"hang">(20).fill("hang"));
  await reload(app.page);
  await app.openToolbox("Experts");
  await app.fromMenu("Create expert", "Create by hand");
  await app.dialog.getByLabel("Name", { exact: true }).fill("Freight Advisor");
  await app.dialog.getByLabel("System prompt").fill("You know freight rates.");
  await app.dialog.getByLabel("Removed tools").fill("bash, use_skill");
  expect(await accessibilityFaults(app.page)).toEqual([]);
  await app.press("Save");
  await app.button("freight-advisor").waitFor();

  await app.press("New chat");
  await app.editor.pressSequentially("Rates, @freight-advisor ? @fre");
  await options().first().waitFor();
  await app.editor.press("Enter");
  await app.editor.locator('[data-agent-name="freight-advisor"]').waitFor();
  await app.button("Dismiss freight-advisor").waitFor();
  expect(await app.send()).toContain("You know freight rates.");
  const tools = JSON.stringify(app.model.requests.at(-1)?.body.tools);
  expect(["bash", "use_skill", "read"].filter((name) => tools.includes(`"name":"${name}"`))).toEqual([
    "read",
  ]);
  await app.page.locator(".message-list").getByText("freight-advisor", { exact: true }).waitFor();

  const agents = app.inHome(".tavo/agents");
  const written = readFileSync(join(agents, "freight-advisor/AGENT.md"), "utf8");
  await app.openToolbox("Experts");
  await app.press("freight-advisor", "Edit");
  // As the agent does when it improves an expert that the user has open.
  writeFiles(agents, {
    "freight-advisor/AGENT.md": written.replace("---\n", "---\nmodel: fast\ndescription: Air and sea\n"),
    "freight-advisor/rates/2026.csv": "1",
  });
  await app.dialog.getByLabel("Name", { exact: true }).fill("shipping");
  await app.press("Save");
  await app.button("shipping").waitFor();
  expect(readdirSync(agents, { recursive: true }).sort()).toEqual([
    "shipping",
    "shipping/AGENT.md",
    "shipping/rates",
    "shipping/rates/2026.csv",
  ]);
  expect(readFileSync(join(agents, "shipping/AGENT.md"), "utf8")).toMatch(
    /model: fast\ndescription: Air and sea\n/,
  );

  await app.willPick(
    writeFiles(app.inHome("upload"), { "AGENT.md": "---\nname: 报关\navatar: { a: 1 }\n---\nYou declare." }),
  );
  await app.fromMenu("Create expert", "Install from a folder");
  await app.told("报关");
  await app.press("shipping", "Uninstall");
  await app.see("Its local configuration will be deleted");
  await app.press("Uninstall");
  await app.told("Expert uninstalled");
  expect(readdirSync(agents)).toEqual(["报关"]);
});
