import { lstat } from "node:fs/promises";
import { isMissing } from "../../../runtime/files/atomicFile.ts";
import { lenient, makeSchema, text, type ValueOf } from "../../../runtime/loop/inputSchema.ts";
import { absolutePath, pathParameter } from "../../../runtime/tools/paths.ts";
import type { FileEffect } from "../../../shared/run.ts";
import {
  type BackendToolContext,
  type BackendToolSpec,
  defineBackendTool,
} from "../../agent/tools/BackendToolSpec.ts";

const DEFAULT_MAX_FILES = 20;

const deliverable = {
  ...makeSchema(
    {
      path: pathParameter("已存在普通文件的绝对路径或相对工作区路径"),
      description: text("给用户看的简短说明"),
    },
    ["path"],
  ),
  additionalProperties: false,
} as const;

type Deliverable = ValueOf<typeof deliverable>;

/** The agent declares which files are what the user asked for; the page puts them under the answer. */
export function createArtifactTools({
  workspacePath,
  request: { chatPlatform },
  rights,
}: BackendToolContext): BackendToolSpec[] {
  const unsent =
    chatPlatform && !rights.isShown
      ? { note: `文件没有发给对方：${chatPlatform} 只送达文字。请如实告诉对方，或用邮件把文件发给他。` }
      : {};
  // Else the model hands over the corrected file alone, or none.
  const refusal = (path: string, reason: string) =>
    new Error(`无法交付 ${path}：${reason}。这次调用没有交付任何文件`);
  const verify = async ({ path: written, ...file }: Deliverable): Promise<Deliverable> => {
    const path = absolutePath(workspacePath, written);
    const found = await lstat(path).catch((error) => {
      throw isMissing(error) ? refusal(written, "文件不存在") : error;
    });
    if (!found.isFile()) throw refusal(written, "目标不是普通文件");
    return { path, ...file };
  };
  return [
    defineBackendTool({
      name: "present",
      description:
        "把已经存在的普通文件声明为本轮最终交付物。当你创建或更新了用户要求接收的文件时，必须在最终回复前调用 present；通过终端或脚本生成的文件也必须调用。只在文件写完后调用，回复中提到路径不能替代本工具。它只登记路径和说明，不读取文件内容。",
      parameters: makeSchema(
        {
          files: lenient(
            {
              type: "array",
              minItems: 1,
              maxItems: DEFAULT_MAX_FILES,
              description: `本轮最终交付文件，最多 ${DEFAULT_MAX_FILES} 个`,
              items: deliverable,
            },
            { also: ["path"] },
          ),
        },
        ["files"],
      ),
      isForParentOnly: true,
      reach: ({ files }) => ({ reads: files.map(({ path }) => path) }),
      // All or nothing.
      execute: async ({ files }) => ({ files: await Promise.all(files.map(verify)), ...unsent }),
      fileEffects: (_input, result) =>
        (result as { files: Deliverable[] }).files.map((file) => effectOf(file, "presented")),
    }),
    defineBackendTool({
      name: "register_artifact",
      description:
        "兼容旧流程：登记一个已由终端或脚本生成的文件。新流程应使用 present 一次声明本轮全部最终交付物。",
      parameters: makeSchema({ path: pathParameter("已生成文件的绝对路径或相对工作区路径") }, ["path"]),
      isForParentOnly: true,
      reach: ({ path }) => ({ reads: [path] }),
      execute: verify,
      fileEffects: (_input, result) => [effectOf(result as Deliverable, "declared")],
    }),
  ];
}

function effectOf(file: Deliverable, source: FileEffect["source"]): FileEffect {
  return { ...file, operation: "write", role: "deliverable", source };
}
