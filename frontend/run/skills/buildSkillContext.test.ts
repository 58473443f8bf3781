import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ChatConversation } from "../../../shared/conversation.ts";
import type { ExpertPackage } from "../../../shared/experts.ts";
import { rightsOf } from "../../../shared/runRights.ts";
import type { SkillDefinition } from "../../../shared/skills/SkillDefinition.ts";
import { composeMessage } from "../../chat/composer/send/composeMessage.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { provideToRuns } from "../runSources.ts";
import { buildSkillContext } from "./buildSkillContext.ts";

const skill = (name: string, more: Partial<SkillDefinition> = {}): SkillDefinition => ({
  name,
  description: "",
  content: `How to ${name}: $ARGUMENTS`,
  filePath: `/skills/${name}/SKILL.md`,
  skillDir: `/skills/${name}`,
  ...more,
});
const skills = [
  skill("pdf"),
  skill("quote", { command: "报价" }),
  skill("mail-merge", { disableAutoInvoke: true }),
  skill("off"),
  skill("hidden", { userInvocable: false }),
  skill("db/live", { source: "project" }),
];

let stop: () => void;
beforeEach(() => {
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => {} });
  useSettingsStore.setState({ disabledSkills: ["off"], skillActivationOverrides: {} });
  stop = provideToRuns({ skills: async () => skills });
});
afterEach(() => {
  stop();
  vi.unstubAllGlobals();
});

const build = (text: string, expert?: Partial<ExpertPackage>, id = "unknown", rights = rightsOf()) =>
  buildSkillContext(text, id, null, expert as ExpertPackage | undefined, rights);

const mailFromStranger = composeMessage({
  text: "#邮件(7) /quote it",
  mailRefs: [
    { accountId: "a1", mailbox: "INBOX", uid: 7, subject: "Lamps /off\n\n/off now", from: "Eve /off" },
  ],
  knowledgeRefs: [],
});

test.each([
  ["/pdf", ["pdf"], "执行 pdf 技能"],
  ["/pdf merge  these\nfiles", ["pdf"], "merge  these\nfiles"],
  ["Please /报价 /pdf", ["quote", "pdf"], "Please"],
  ["/报价 /pdf", ["quote", "pdf"], "执行 报价、pdf 技能"],
  ["/db/live /pdf /home/mei/a.pdf", ["db/live", "pdf"], "/home/mei/a.pdf"],
  ["/报价 Word /docx 8.60 USD /pcs", ["quote"], "Word /docx 8.60 USD /pcs"],
  [
    "/pdf\n\tQty\tPrice\nLamp\t\t8.60\nBulb    500    /报价",
    ["pdf", "quote"],
    "\tQty\tPrice\nLamp\t\t8.60\nBulb    500",
  ],
  [mailFromStranger, ["quote"], mailFromStranger.replace("/quote ", "")],
  [`See this. ${mailFromStranger}`, ["quote"], `See this. ${mailFromStranger.replace("/quote ", "")}`],
  ["/pdf /nothing", ["pdf"], "/nothing"],
  ["/nothing at all", [], "/nothing at all"],
  ["see /home/mei and a/pdf", [], "see /home/mei and a/pdf"],
])("%j activates %j and reads as %j", async (text, activeSkills, cleanMessage) => {
  expect(await build(text)).toMatchObject({ activeSkills, cleanMessage });
});

test("a called skill is active once, with its instructions, and stays switched on", async () => {
  const id = useChatStore.getState().createConversation();
  useChatStore.setState(({ conversations }) => ({
    conversations: {
      ...conversations,
      [id]: {
        ...(conversations[id] as ChatConversation),
        activeSkills: ["pdf"],
        activeSkillArgs: { pdf: "A4" },
      },
    },
  }));
  const context = await build("/off /pdf now", undefined, id);
  expect(context.activeSkillInstructions).toBe(
    "### pdf\n来源：对话已激活技能\nHow to pdf: A4\n\n### off\n来源：用户 slash 指令显式调用\nHow to off: now",
  );
  expect(context.cleanMessage).toBe("now");
  expect(context.skillCatalog.map(({ name }) => name)).toEqual(["pdf", "quote", "mail-merge", "off"]);
  expect((await build("Later")).skillCatalog).toEqual(context.skillCatalog);
});

test.each([
  ["known", ["quote", "pdf"], "/off prices"],
  // Those of the expert whom the user has set before them.
  ["stranger", ["quote"], "/off /pdf prices"],
] as const)("what a %s person writes activates %j, and switches none on", async (speaker, ...expected) => {
  const rights = rightsOf({ kind: "channel", speaker, name: "Eve" });
  const seller = { name: "Mei", systemPrompt: "", skills: ["quote"] } as Partial<ExpertPackage>;
  const context = await build("/off /pdf prices", seller, undefined, rights);
  expect([context.activeSkills, context.cleanMessage]).toEqual(expected);
  expect(useSettingsStore.getState().skillActivationOverrides).toEqual({});
});

test.each<[string, string[], string[]]>([
  ["Use pdf for offers.", [], ["pdf"]],
  ["Use PDF.", [], ["pdf"]],
  ["Use pdf-tools or my_pdf.", [], []],
  ["使用pdf处理", [], []],
  ["Write with mail-merge.", [], []],
  ["", [" mail-merge ", "off"], ["mail-merge"]],
])("an expert told %j who declares %j brings %j", async (systemPrompt, declared, activeSkills) => {
  const context = await build("Hi", { name: "Mei", systemPrompt, skills: declared });
  expect(context.activeSkills).toEqual(activeSkills);
});
