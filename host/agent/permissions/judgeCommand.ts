import { findDeletions } from "../../../shared/deletions.ts";
import { isDestructiveCommand } from "./isDestructiveCommand.ts";

export type CommandVerdict = "runs" | "deletes" | { refusal: string };

const LONGEST_SHOWN = 200;

export const shownCommand = (command: string): string => command.trim().slice(0, LONGEST_SHOWN);

/** "deletes" means that the command deletes a folder with everything in it. The user must decide about that. */
export function judgeCommand(commandLine: string): CommandVerdict {
  const command = commandLine.trim();
  const deletions = findDeletions(command).filter(({ isRecursive }) => isRecursive);
  if (deletions.some(({ isPowerShell }) => isPowerShell) && /[$`*?{}[\]~]/.test(command)) {
    return {
      refusal:
        "PowerShell 递归删除不允许使用变量、通配符或动态路径。请改用工作区内明确的字面路径（例如 .\\tmp-check），或避免删除操作",
    };
  }
  if (deletions.length > 0) return "deletes";
  return isDestructiveCommand(command)
    ? { refusal: `命令已被安全策略阻止：${shownCommand(command)}` }
    : "runs";
}
