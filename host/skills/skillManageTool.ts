/*
 * Gives the agent one tool that creates, edits or deletes a skill by way of a `SkillFileService`.
 * `reach` describes a call beforehand, with the question for the user if it needs one, and
 * `execute` does the work and answers with the resulting location.
 */
import { makeRawSchema } from "../../runtime/loop/inputSchema.ts";
import { textOf } from "../../shared/looseValues.ts";
import { type BackendToolSpec, defineBackendTool } from "../agent/tools/BackendToolSpec.ts";
import type { SkillFileService } from "./SkillFileService.ts";

export function createSkillManageTool(files: SkillFileService): BackendToolSpec {
  return defineBackendTool({
    name: "skill_manage",
    description:
      "创建、编辑、删除用户技能。仅当用户明确要求保存、修改或删除技能时使用；技能目录和当前会话的已激活技能已在上下文中提供，无需调用本工具查询。",
    parameters: makeRawSchema(
      {
        action: { type: "string", enum: ["create", "edit", "delete"], description: "操作类型" },
        name: { type: "string", description: "技能名称（create/edit/delete 时必填）" },
        content: {
          type: "string",
          description: "SKILL.md 内容，包含 YAML frontmatter（create/edit 时必填）",
        },
        description: { type: "string", description: "技能描述（可选，create 时）" },
      },
      ["action"],
    ),
    reach: ({ action, name: given }) => {
      const name = textOf(given).trim();
      // Only the removal of a skill that is not built in carries a question. The name is trimmed
      // as in `execute`, so the question names the same skill.
      if (action !== "delete" || files.isBuiltin(name)) return { keeps: name };
      const subject = { kind: "skill-removal" as const, name };
      return { keeps: name, asks: { description: `将技能「${name}」移到可恢复的回收目录`, subject } };
    },
    async execute(input) {
      const name = textOf(input.name).trim();
      const content = textOf(input.content);
      // The schema demands `action` alone, so a call without a name can get this far.
      if (!name) return "Error: name 不能为空";
      switch (input.action) {
        case "create": {
          const path = await files.create(name, content, textOf(input.description));
          return `✅ 技能「${name}」已创建\n位置: ${path}\n使用 /${name} 调用。`;
        }
        case "edit":
          return `✅ 技能「${name}」已更新\n位置: ${await files.edit(name, content)}`;
        case "delete":
          return `✅ 技能「${name}」已移到回收目录\n位置: ${await files.remove(name)}`;
        default:
          return `Error: 不支持的操作 "${textOf(input.action)}"`;
      }
    },
  });
}
