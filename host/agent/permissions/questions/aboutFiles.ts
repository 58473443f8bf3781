import { statSync } from "node:fs";
import { filesChangedBy, filesDeletedBy } from "../../../../runtime/tools/filesChangedBy.ts";
import { filesLike } from "../../../../runtime/tools/filesNamedBy.ts";
import { filesMadeIn } from "../../../../runtime/tools/seenFiles.ts";
import { findDeletions } from "../../../../shared/deletions.ts";
import { checkReachable } from "../../../storage/checkReachable.ts";
import { isInside } from "../../../storage/isInside.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import { type FindQuestions, type Question, shown } from "../Question.ts";

/** Who may keep nothing changes and deletes only what his conversation itself has made. */
export function aboutOthersFiles(run: JudgedRun): FindQuestions {
  return ({ reach: { writes = [], runs = [], keeps } }) => {
    if (run.rights.keeps) return [];
    const made = filesMadeIn(run.messages);
    const isOthers = (path: string) => !made.has(run.place(path));
    // What commands have made in the working folder nobody knows.
    const isElsewhere = (path: string) => !isInside(run.workspacePath, run.place(path));
    const changed = [...writes, ...runs.flatMap(filesChangedBy).filter(isElsewhere)]
      .filter((path) => isOthers(path) && isFile(run.place(path)))
      .map((path) => ({ description: `改写文件：${path}` }));
    const deleted = runs.filter((command) =>
      findDeletions(command).some(({ targets }) => targets.length === 0 || targets.some(isOthers)),
    );
    const kept: Question[] = keeps
      ? [{ description: "修改用户以后要用的内容", subject: { kind: "lasting-change", of: "whatIsKept" } }]
      : [];
    return [...changed, ...deleted.map(aboutDeletion), ...kept];
  };
}

export function aboutOldFiles(run: JudgedRun): FindQuestions {
  return async ({ reach: { runs = [] } }) => {
    const command = runs.join("\n");
    const paths = filesDeletedBy(command).map(run.place);
    if (paths.length === 0) return [];
    await Promise.all(paths.map(checkReachable));
    if (!(await run.isAnyOlder(paths.flatMap(filesLike)))) return [];
    return (await run.canBeOthersWish({ kind: "deletion", text: command })) ? [aboutDeletion(command)] : [];
  };
}

const aboutDeletion = (command: string): Question => ({
  description: `删除文件：${shown(command)}`,
  subject: { kind: "command", command },
});

export const isFile = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
