import type { Reach } from "../../../runtime/loop/Reach.ts";
import { readStates, stateOf } from "../../../runtime/tools/documentStates.ts";
import { contentsOf } from "../../../runtime/tools/followCommand.ts";
import { baseName } from "../../../shared/fileNames.ts";
import type { JudgedRun } from "./JudgedRun.ts";
import type { MailConsent } from "./MailConsent.ts";
import { Unfit } from "./Question.ts";

const DO_THIS =
  "不该给对方看，就复制文件，在副本中清空这些单元格（引用它们的公式先换成数值），改发副本；可以给对方看，就原样再做一次";

/** Fails for the first call that gives others a workbook in which a cost price is only hidden. */
export function createHiddenCellsCheck(
  { place }: JudgedRun,
  mailConsent: Pick<MailConsent, "toOthers">,
): (reach: Reach) => Promise<void> {
  const told = new Set<string>();
  return async ({ sends = [], uploads = [] }) => {
    const attached = (await mailConsent.toOthers(sends)).flatMap(({ attachments }) => attachments);
    const leaving = [...attached, ...uploads.flatMap(({ text }) => text.split("\n"))];
    const contents = await contentsOf(leaving.filter((name) => /\.xls[xm]$/i.test(name)).map(place));
    await readStates(contents);
    const hidden = Object.entries(contents).flatMap(([file, hash]) => {
      const cells = stateOf(hash)?.hidden;
      return cells ? `${baseName(file)}: ${cells}` : [];
    });
    const news = hidden.filter((each) => !told.has(each));
    if (news.length === 0) return;
    for (const each of news) told.add(each);
    throw new Unfit(`没有发出：对方取消隐藏就能看到 ${news.join("; ")}。${DO_THIS}`);
  };
}
