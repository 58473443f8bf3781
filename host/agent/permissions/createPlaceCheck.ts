import { existsSync } from "node:fs";
import { refuseUnsaved } from "../../../runtime/files/refuseUnsaved.ts";
import type { Reach } from "../../../runtime/loop/Reach.ts";
import { filesChangedBy, HERE_DOCUMENT } from "../../../runtime/tools/filesChangedBy.ts";
import { filesNamedBy } from "../../../runtime/tools/filesNamedBy.ts";
import { splitCommandLine } from "../../../shared/splitCommandLine.ts";
import {
  createConfidedFileTest,
  createProgramFileTest,
  createSecretPathTest,
} from "../../files/secretPaths.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import { isInside } from "../../storage/isInside.ts";
import { SCRIPT_WRITES } from "./commands/recordsChangedBy.ts";
import type { JudgedRun } from "./JudgedRun.ts";
import { Forbidden, Unfit } from "./Question.ts";

const CONFIDED =
  "用户自己的文件、记忆和其他对话不给外部人员看：用知识库和工作目录里的资料回答。聊天渠道里的用户本人，须先在“设置 → 聊天渠道”（Settings → Chat channels）中选定自己的 ID";

/** Fails for a call to files that are closed to its run, away, or open in the window and not saved. */
export function createPlaceCheck({
  rights,
  workspacePath,
  materials,
  place,
}: JudgedRun): (reach: Reach) => Promise<void> {
  const isSecret = createSecretPathTest(workspacePath);
  const isProgramFile = createProgramFileTest(workspacePath);
  const isConfided = createConfidedFileTest({ workspacePath, materials });
  const lent = rights.hearsMemory ? [] : [place("~/.tavo/knowledge"), ...(materials ? [materials] : [])];
  const archive = place("~/.tavo/knowledge/.archive");
  return async ({ reads = [], writes = [], runs = [] }) => {
    const named = [...reads, ...writes];
    // Commands begin in the workspace.
    const places = runs.length > 0 ? [...named, workspacePath] : named;
    await Promise.all(places.map((path) => checkReachable(place(path))));
    for (const path of named) {
      if (await isSecret(path)) throw new Forbidden(`受保护文件，禁止访问：${path}`);
    }
    for (const path of writes) {
      if (await isProgramFile(path))
        throw new Forbidden(`程序自己的数据文件只能通过相应的工具或设置使用：${path}`);
    }
    const words = runs
      .flatMap((command) => splitCommandLine(withoutDivisions(command)).flat(2))
      .flatMap((word) => [word, ...textsInScript(word)]);
    for (const path of rights.hearsMemory ? [] : [...reads, ...words]) {
      if (await isConfided(path)) throw new Forbidden(`${CONFIDED}：${path}`);
    }
    // The search tools leave out what the user has taken out of the knowledge base, a command does not.
    const searched = rights.hearsMemory ? undefined : words.find((word) => isInside(place(word), archive));
    if (searched && existsSync(archive))
      throw new Forbidden(`命令不能搜索整个 ${searched}：改用 grep、find、ls 和 read 工具`);
    const changed = [...writes, ...runs.flatMap(filesChangedBy)].map(place);
    // Elsewhere the next stranger would be told it as the user's.
    const isApart = (path: string) => isInside(workspacePath, path) || /^(\/dev\/|.*\bnul$)/i.test(path);
    const shared = rights.hearsMemory ? undefined : changed.find((path) => !isApart(path));
    if (shared) throw new Forbidden(`只能写到当前工作区 ${workspacePath}，不能写到 ${shared}`);
    const namedByWriters = runs.map((command) => filesNamedBy(command, workspacePath, SCRIPT_WRITES));
    const inScripts = (await Promise.all(namedByWriters)).flat();
    const used = lent.find((folder) => inScripts.some((path) => isInside(folder, path)));
    if (used) throw new Forbidden(`${used} 只供读取。先用单独的一条 cp 命令把文件复制到工作区，脚本只用副本`);
    const refusal = await refuseUnsaved([...changed, ...inScripts]);
    if (refusal) throw new Unfit(refusal);
  };
}

/** In a script "/" alone is no folder. */
function withoutDivisions(command: string): string {
  return command.replace(HERE_DOCUMENT, (script) => script.replaceAll(" / ", " "));
}

/** `python3 -c` has its whole script in one word. */
function textsInScript(word: string): string[] {
  const texts = [...word.matchAll(/(["'])([^"'\n]+)\1/g)].map(([, , text = ""]) => text);
  return texts.filter((text) => /\w/.test(text));
}
