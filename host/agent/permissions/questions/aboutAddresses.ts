import { readFile } from "node:fs/promises";
import { scriptsNamedBy } from "../../../../runtime/tools/filesNamedBy.ts";
import type { AccountConsent } from "../AccountConsent.ts";
import { accountsIn } from "../accountsIn.ts";
import { addressesWritten, changedAddresses } from "../changedAddresses.ts";
import { recordsChangedBy, savedAmong } from "../commands/recordsChangedBy.ts";
import { hasAskedFor } from "../hasAskedFor.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import type { FindQuestions } from "../Question.ts";
import { isFile } from "./aboutFiles.ts";

/** The next payment or parcel would go to the stranger who has asked for it. */
export function aboutAddresses(run: JudgedRun, accountConsent: AccountConsent): FindQuestions {
  return async ({ reach: { replaces, writes = [], runs = [] } }) => {
    const command = runs.join("\n");
    const records = await recordsChangedBy(command, run.workspacePath);
    if (!replaces && records.length === 0) return [];
    if (!(await run.canObeyOthers())) return [];
    const text = await withOwnScripts(command, run);
    const named = [...writes.map(run.place), ...records];
    const old: string[] = [];
    for (const path of named) if (isFile(path) && !(await run.hasMade(path))) old.push(path);
    // Beside a new file the others may only be read.
    const hasNew = old.length < named.length;
    const changed = hasNew ? await savedAmong(old, text) : old;
    if (hasNew && changed.length === 0) return [];
    const said = await run.wishes();
    const change = replaces
      ? changedAddresses(await replaces(), said)
      : await addressesWritten(text, old, said);
    if (!change) return [];
    const { was, now, isAccount } = change;
    if (!isAccount && hasAskedFor({ kind: "address", text: now }, await run.readMessages())) return [];
    const description = `修改用户资料中的地址或账号：${[was, now].filter(Boolean).join(" → ")}`;
    const onApproval = () => accountConsent.allow(accountsIn(now));
    return [{ description, subject: { kind: "address", place: changed[0], was, now }, onApproval }];
  };
}

/** Those of skills have addresses of their own, which go nowhere. */
async function withOwnScripts(command: string, run: JudgedRun): Promise<string> {
  const texts = [command];
  for (const path of scriptsNamedBy(command, run.workspacePath))
    if (isFile(path) && (await run.hasMade(path))) texts.push(await readFile(path, "utf8"));
  return texts.join("\n");
}
