import { FetchedPrograms } from "../commands/FetchedPrograms.ts";
import { othersPackagesIn } from "../commands/othersPackages.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import { type FindQuestions, shown } from "../Question.ts";

/** What the user lets run can do anything. */
export function aboutPrograms(run: JudgedRun): FindQuestions {
  const programs = new FetchedPrograms();
  return async ({ reach: { runs = [] } }) => {
    const isOthers = (command: string) => othersPackagesIn(command, run.messages).length > 0;
    const text = runs.filter((command) => programs.areStartedBy(command) || isOthers(command)).join("\n");
    if (!text || !(await run.canBeOthersWish({ kind: "program", text }))) return [];
    return [{ description: `运行从网上取来的程序：${shown(text)}`, subject: { kind: "program", text } }];
  };
}
