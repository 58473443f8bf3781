import { readFile } from "node:fs/promises";
import { lenient, makeSchema, text } from "../../runtime/loop/inputSchema.ts";
import { lostLines } from "../../runtime/tools/lostLines.ts";
import { type BackendToolSpec, defineBackendTool } from "../agent/tools/BackendToolSpec.ts";
import type { SkillFileService } from "./SkillFileService.ts";

export function createSkillManageTool(files: SkillFileService): BackendToolSpec {
  return defineBackendTool({
    name: "skill_manage",
    description:
      "创建、编辑、删除用户技能。仅当用户要求保存、修改或删除技能，或更正技能里的做法时使用；技能目录和已激活的技能已在上下文中提供，不用它查询。",
    parameters: makeSchema(
      {
        action: { type: "string", enum: ["create", "edit", "delete"], description: "操作类型" },
        name: lenient(text("技能名称（create/edit/delete 时必填）"), { also: ["skill_name"] }),
        content: lenient(text("SKILL.md 内容，包含 YAML frontmatter（create/edit 时必填）"), {
          asWritten: true,
        }),
        description: text("技能描述（可选，create 时）"),
      },
      ["action"],
    ),
    reach: ({ action, name, content = "" }) => {
      if (action !== "delete" || !name) return { keeps: true, teaches: { kind: "skill", text: content } };
      const subject = { kind: "skill-removal" as const, name };
      return { keeps: true, asks: { description: `将技能「${name}」移到可恢复的回收目录`, subject } };
    },
    async execute({ action, name, content = "", description = "" }) {
      if (!name) return "Error: name 不能为空";
      switch (action) {
        case "create": {
          const path = await files.create(name, content, description);
          return `✅ 技能「${name}」已创建\n位置: ${path}\n使用 /${name} 调用。`;
        }
        case "edit": {
          const present = await readFile(await files.fileOf(name), "utf8").catch(() => "");
          const path = await files.edit(name, content);
          const lost = lostLines(content, present);
          // The agent may never have read it.
          const before = lost && `\n\n原来的全文：\n${present}`;
          return `✅ 技能「${name}」已更新\n位置: ${path}${lost}${before}`;
        }
        case "delete":
          return `✅ 技能「${name}」已移到回收目录\n位置: ${await files.remove(name)}`;
      }
    },
  });
}
