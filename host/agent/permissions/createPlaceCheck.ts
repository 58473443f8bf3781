import { refuseUnsaved } from "../../../runtime/files/refuseUnsaved.ts";
import type { Reach } from "../../../runtime/loop/Reach.ts";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import type { RunRights } from "../../../shared/runRights.ts";
import {
  createConfidedFileTest,
  createProgramFileTest,
  createSecretPathTest,
  type Workplace,
} from "../../files/secretPaths.ts";
import { checkReachable } from "../../storage/checkReachable.ts";

/**
 * Creates the function that checks the files of a tool call. It returns the reason why the call must not open them,
 * even if the user would allow it.
 */
export function createPlaceCheck({
  rights,
  ...workplace
}: Workplace & { rights: RunRights }): (reach: Reach) => Promise<string | undefined> {
  const { workspacePath } = workplace;
  const isSecret = createSecretPathTest(workspacePath);
  const isProgramFile = createProgramFileTest(workspacePath);
  const isConfided = createConfidedFileTest(workplace);
  return async ({ reads = [], writes = [], runs = [] }) => {
    const named = [...reads, ...writes];
    const places = named.map((path) => absolutePath(workspacePath, path));
    // Commands start in the workspace, so that must be reachable too.
    await Promise.all([...places, ...(runs.length > 0 ? [workspacePath] : [])].map(checkReachable));
    for (const path of named) {
      if (await isSecret(path)) return `受保护文件，禁止访问：${path}`;
      if (!rights.hearsMemory && (await isConfided(path))) return `只能读取工作目录中的资料：${path}`;
    }
    for (const path of writes) {
      if (await isProgramFile(path)) return `程序自己的数据文件只能通过相应的工具或设置使用：${path}`;
    }
    return refuseUnsaved(writes.map((path) => absolutePath(workspacePath, path)));
  };
}
