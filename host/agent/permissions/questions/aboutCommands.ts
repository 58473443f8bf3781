import type { Reach } from "../../../../runtime/loop/Reach.ts";
import { findDeletions } from "../../../../shared/deletions.ts";
import { isDestructiveCommand } from "../commands/isDestructiveCommand.ts";
import { Forbidden, type Question, shown } from "../Question.ts";

export function aboutCommands({ runs = [] }: Reach): Question[] {
  return runs.flatMap((command) => aboutCommand(command.trim()));
}

/** Fails for what is never to be run. */
function aboutCommand(command: string): Question[] {
  const deletions = findDeletions(command).filter(({ isRecursive }) => isRecursive);
  if (deletions.some(({ isPowerShell }) => isPowerShell) && /[$`*?{}[\]~]/.test(command)) {
    throw new Forbidden(
      "PowerShell 递归删除不允许使用变量、通配符或动态路径。请改用工作区内明确的字面路径（例如 .\\tmp-check），或避免删除操作",
    );
  }
  if (deletions.length > 0) {
    const description = `递归删除操作：${shown(command)}`;
    return [{ description, subject: { kind: "command", command }, isRisky: true }];
  }
  if (isDestructiveCommand(command)) throw new Forbidden(`命令已被安全策略阻止：${shown(command)}`);
  return [];
}
