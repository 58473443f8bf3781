import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "../../runtime/files/atomicFile.ts";
import { makeSchema, text } from "../../runtime/loop/inputSchema.ts";
import { parseSkillFile } from "../../shared/skills/parseSkillFile.ts";
import { skillManifestService } from "../../shared/skills/SkillManifestService.ts";
import {
  DRAFT_TRASH,
  DRAFT_TTL_MS,
  SIDECAR_FILE,
  type SkillDraftSidecar,
  type SkillProposalNotice,
} from "../../shared/skills/skillDraft.ts";
import { getDraftsRoot, getProjectSkillsDir } from "../../shared/skills/skillFolders.ts";
import { isAutoCreatedScratchWorkspace } from "../../shared/workspacePaths.ts";
import {
  type BackendToolContext,
  type BackendToolSpec,
  defineBackendTool,
} from "../agent/tools/BackendToolSpec.ts";
import { readJsonFile } from "../storage/jsonFiles.ts";
import { checkedSkillContent, checkedSkillName } from "./SkillFileService.ts";

/**
 * The tool with which the agent proposes a new skill. A draft belongs to a workspace, and the user would not return to
 * a scratch folder: runs there don't get the tool.
 */
export async function createSkillProposeTool(
  home: string,
  { request }: BackendToolContext,
): Promise<BackendToolSpec[]> {
  const { workspacePath, skillCatalog = [] } = request;
  if (!workspacePath || isAutoCreatedScratchWorkspace(workspacePath)) return [];
  const unwanted = await unwantedDrafts(home, workspacePath);
  const named = unwanted.length > 0 ? `用户没有采纳过：${unwanted.join("、")}，换个名称也不要再提。` : "";
  return [
    defineBackendTool({
      name: "skill_propose",
      description: `把当前工作区里值得重复使用的做法提议为技能草稿。仅在完成了一套多步骤、以后很可能再用的流程时调用；草稿在用户采纳之前不会生效，同一技能不要反复提议。${named}`,
      parameters: makeSchema(
        {
          name: text("技能名称，仅限小写字母、数字和连字符"),
          content: text("SKILL.md 内容，以含 description 的 YAML frontmatter 开头"),
          reason: text("用一句话告诉用户为什么提议这个技能"),
        },
        ["name", "content", "reason"],
      ),
      isForParentOnly: true,
      // The skill's name is left out. If a proposal fails because its name is taken, the model tries another name, and
      // that proposal has to count as making up for the failed one.
      reach: () => ({ keeps: "" }),
      async execute({ name, content: written, reason }) {
        const content = skillManifestService.patchName(checkedSkillContent(written), checkedSkillName(name));
        const accepted = join(getProjectSkillsDir(home, workspacePath), name);
        if (name === "drafts" || existsSync(accepted)) {
          throw new Error(`名称「${name}」已被占用。请换一个名称，或直接修改已有的技能：${accepted}`);
        }
        if (unwanted.includes(name)) {
          throw new Error(`用户没有采纳技能「${name}」，不要再提议。他自己要求保存时，用 skill_manage 创建`);
        }
        const file = join(getDraftsRoot(home, workspacePath), name, "SKILL.md");
        const createdAt = Date.now();
        const isKnown = skillCatalog.some((skill) => skill.name === name);
        const sidecar: SkillDraftSidecar = {
          ...(isKnown ? { action: "patch", parentSkill: name } : { action: "create" }),
          triggerReason: reason,
          createdAt,
          expiresAt: createdAt + DRAFT_TTL_MS,
        };
        // The folder counts as a draft as soon as it has its main file, so that is written last.
        await replaceFile(join(file, "..", SIDECAR_FILE), JSON.stringify(sidecar));
        await replaceFile(file, content);
        const { description } = parseSkillFile(content, file);
        const card: SkillProposalNotice = {
          type: "skill-proposal",
          id: name,
          workspacePath,
          // Keep the texts short: a long tool result is cut off on its way to the page, which could then not read the
          // card.
          description: description.slice(0, 300),
          reason: reason.slice(0, 300),
        };
        return { message: `已提议技能「${name}」，等待用户审阅；采纳之前不能使用。`, notice_card: card };
      },
    }),
  ];
}

/** The names of drafts that the user has rejected. Expired ones lie in the same trash, but may be proposed again. */
async function unwantedDrafts(home: string, workspacePath: string): Promise<string[]> {
  const trash = join(getDraftsRoot(home, workspacePath), DRAFT_TRASH);
  const folders = existsSync(trash) ? readdirSync(trash) : [];
  const names = folders.map(async (folder) => {
    const [, name = "", rejectedAt] = /^(.+)-(\d+)$/.exec(folder) ?? [];
    const sidecar = await readJsonFile(join(trash, folder, SIDECAR_FILE)).catch(() => undefined);
    return Number(rejectedAt) < Object(sidecar).expiresAt ? name : [];
  });
  return [...new Set((await Promise.all(names)).flat())];
}
