/*
 * Lets the agent load a skill's instructions or look into its folder. Both tools find the skill by
 * name in a catalogue built once from the run's request, and both read files through `readInside`,
 * which keeps them within that skill's folder. `use_skill` fills in the variables of the
 * instructions. `skill_view` leaves them as written and adds the skill's details and a list of its
 * other files, or returns one file if a path is given.
 */
import { readdir } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { entryKind } from "../../runtime/files/entryKind.ts";
import { findRealPath } from "../../runtime/files/findRealPath.ts";
import { readRegularFile } from "../../runtime/files/regularFiles.ts";
import { lenient, makeSchema, text } from "../../runtime/loop/inputSchema.ts";
import { reachesNothing } from "../../runtime/loop/Reach.ts";
import { decodeText } from "../../runtime/tools/textFiles.ts";
import type { SkillCatalogEntry } from "../../shared/run.ts";
import { SkillMarkdownDocument } from "../../shared/skills/SkillMarkdownDocument.ts";
import { substituteSkillVariables } from "../../shared/skills/substituteSkillVariables.ts";
import {
  type BackendToolContext,
  type BackendToolSpec,
  defineBackendTool,
} from "../agent/tools/BackendToolSpec.ts";
import { messageOf } from "../api/ApiFailure.ts";
import { isInside } from "../storage/isInside.ts";

const NAME = lenient(text("技能名称，例如 email-verifier"), { also: ["name", "skill", "skill_name"] });
const ESCAPES = "file_path escapes the skill directory.";

/** The two tools with which the agent reads skills. They only find skills in the run's catalogue. */
export function createSkillTools({ request }: BackendToolContext): BackendToolSpec[] {
  // An entry without a name, main file or folder could not be loaded, so it is left out. If none
  // remains, the run gets neither tool.
  const usable = (request.skillCatalog ?? []).filter(
    ({ name, filePath, skillDir }) => name && filePath && skillDir,
  );
  // Of two entries with one name, the later one wins.
  const catalog = new Map(usable.map((entry) => [entry.name, entry]));
  if (catalog.size === 0) return [];

  const find = (given: string): SkillCatalogEntry => {
    // `/quote` finds the skill `quote`, since users call skills with a slash.
    const name = given.replace(/^\/+/, "");
    const skill = catalog.get(name);
    if (skill) return skill;
    // The error lists what there is, so that the model can choose again.
    const lines = [...catalog.values()].map((entry) => `- ${entry.name}: ${entry.description || "无描述"}`);
    throw new Error([`Skill "${name}" not found.`, "Available skills:", ...lines].join("\n"));
  };

  return [
    defineBackendTool({
      name: "use_skill",
      description:
        "加载并使用一个已安装技能。用户使用 /skill-name 或任务明显匹配技能时调用。返回完整技能指令；拿到后必须按该技能继续完成任务。",
      parameters: makeSchema({ skill_name: NAME, context: text("用户参数或补充上下文，可选") }, [
        "skill_name",
      ]),
      reach: reachesNothing,
      async execute({ skill_name: name, context = "" }) {
        const skill = find(name);
        const body = await readInstructions(skill);
        const text = substituteSkillVariables(body, context, skill.skillDir, request.conversationId);
        return `已加载技能 "${skill.name}": ${skill.description ?? ""}\n\n## 技能指令\n${text}`;
      },
    }),
    defineBackendTool({
      name: "skill_view",
      description:
        "查看一个已安装技能的完整说明或读取技能目录下的支撑文件。用于先判断技能是否适合，或读取技能引用的参考/模板/脚本。",
      parameters: makeSchema(
        {
          name: NAME,
          file_path: text("可选，技能目录内相对路径，例如 references/api.md"),
        },
        ["name"],
      ),
      reach: reachesNothing,
      async execute({ name, file_path: path = "" }) {
        const skill = find(name);
        // Refuses any path with two dots in a row, even `notes..md`, which would stay inside the
        // folder.
        if (path.includes("..") || isAbsolute(path)) {
          throw new Error("file_path must be a safe relative path inside the skill directory.");
        }
        if (path) return readInside(skill.skillDir, resolve(skill.skillDir, path));
        return {
          name: skill.name,
          description: skill.description,
          trigger: skill.trigger,
          do_not_trigger: skill.doNotTrigger,
          allowed_tools: skill.allowedTools,
          required_tools: skill.requiredTools,
          content: await readInstructions(skill),
          supporting_files: await listSkillSupportingFiles(skill.skillDir),
        };
      },
    }),
  ];
}

async function readInstructions({ name, filePath, skillDir }: SkillCatalogEntry): Promise<string> {
  const file = resolve(filePath);
  try {
    // The catalogue's path is checked as well: it has to lead to a main file directly in the
    // skill's folder, not in a folder below it.
    if (!isMainFile(basename(file)) || dirname(file) !== resolve(skillDir)) {
      throw new Error(`invalid SKILL.md location for skill "${name}"`);
    }
    return new SkillMarkdownDocument(await readInside(skillDir, file)).split().content;
  } catch (error) {
    // Wraps the failed check above and failed reads alike, so that the message names the skill.
    throw new Error(`Unable to load skill "${name}": ${messageOf(error)}`);
  }
}

/**
 * Reads a file within a skill's folder. Real paths are compared, because a downloaded skill may contain a link to the
 * user's keys.
 */
async function readInside(skillDir: string, file: string): Promise<string> {
  // Compares the paths as written, before the disk is asked for the real ones.
  if (!isInside(skillDir, file)) throw new Error(ESCAPES);
  const real = await findRealPath(file);
  // The skill's folder is resolved too, since it may itself lie behind a link. Otherwise its own
  // files would seem to be outside.
  if (!isInside(await findRealPath(skillDir), real)) throw new Error(ESCAPES);
  return decodeText(await readRegularFile(real));
}

const isMainFile = (name: string) => name.toLowerCase() === "skill.md";

async function listSkillSupportingFiles(skillDir: string, prefix = ""): Promise<string[]> {
  // A folder that cannot be read counts as empty, so `skill_view` still answers.
  const entries = await readdir(join(skillDir, prefix), { withFileTypes: true }).catch(() => []);
  // Names with a leading dot and main files are left out in each folder on the way down.
  const lists = entries
    .filter(({ name }) => !name.startsWith(".") && !isMainFile(name))
    .map(async (entry) => {
      const kind = await entryKind(entry);
      // The prefix carries the way from the skill's folder: `references/` and `api.md` give
      // `references/api.md`, the form that `file_path` takes.
      if (kind.isDirectory()) return listSkillSupportingFiles(skillDir, `${prefix}${entry.name}/`);
      return kind.isFile() ? [prefix + entry.name] : [];
    });
  return (await Promise.all(lists)).flat();
}
