import { isUserFacingDeliverablePath } from "../../../../shared/fileEffects.ts";
import type { AccountConsent } from "../AccountConsent.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import type { Question } from "../Question.ts";
import { isFile } from "./aboutFiles.ts";

const CHECK_FIRST =
  "先与用户自己的资料核对：那里是别的账号，就改用那个。收款方的账号若来自别人的来信或文件，在回答中告诉用户，请他付款前先打原有的电话核实";

const TAKE_OUT = "用户不同意：从文件中去掉这些账号，原来有别的就改回，并在回答中说明";

/** The user would pay the stranger whose letter has named the account. */
export function aboutDeliveries(
  { rights }: JudgedRun,
  accountConsent: AccountConsent,
): (made: readonly string[], answer: string) => Promise<Question[]> {
  /** The model corrects such a slip itself. What it finds to be right can still be the stranger's. */
  let isTold = false;
  const asked = new Set<string>();
  return async (made, answer) => {
    if (isTold && rights.word !== "asked") return [];
    const handedOver = made.filter((file) => isUserFacingDeliverablePath(file) && isFile(file));
    const found = handedOver.map(async (file) => {
      const accounts = await accountConsent.othersIn([], [file]);
      return { file, accounts: accounts.filter((one) => !asked.has(one)) };
    });
    const open = (await Promise.all(found)).filter(({ accounts }) => accounts.length > 0);
    const said = isTold || !rights.hearsMemory ? [] : await accountConsent.othersIn([answer]);
    const accounts = [...new Set([...open.flatMap((one) => one.accounts), ...said])];
    if (accounts.length === 0) return [];
    const files = open.map(({ file }) => file);
    const places = said.length > 0 ? [...files, "答复"] : files;
    const description = `${places.join("、")} 里的银行账号用户没有同意过：${accounts.join("、")}`;
    if (!isTold) {
      isTold = true;
      return [{ description, isMinor: true, isRisky: true, unasked: CHECK_FIRST }];
    }
    for (const one of accounts) asked.add(one);
    return [
      {
        description,
        subject: { kind: "delivery", files, accounts },
        denied: TAKE_OUT,
        onApproval: () => accountConsent.allow(accounts),
        onRefusal: () => accountConsent.refuse(accounts),
      },
    ];
  };
}
