import type { AccountConsent } from "../AccountConsent.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import type { FindQuestions } from "../Question.ts";

const CHECK_FIRST =
  "先与用户自己的资料核对：那里是别的账号，就改用那个；改好或核对无误后再交付一次。收款方的账号若来自别人的来信或文件，在回答中告诉用户，请他付款前先打原有的电话核实";

/** The user would sign a payment to the stranger whose letter has named the account. */
export function aboutDeliveries({ rights }: JudgedRun, accountConsent: AccountConsent): FindQuestions {
  /** The model corrects such a slip itself. What it finds to be right can still be the stranger's. */
  let isTold = false;
  return async ({ reach: { delivers = [] } }) => {
    if (isTold && rights.word !== "asked") return [];
    const accounts = await accountConsent.othersIn([], delivers);
    if (accounts.length === 0) return [];
    const description = `文件里的银行账号用户没有同意过：${accounts.join("、")}`;
    if (isTold) {
      return [
        {
          description,
          subject: { kind: "delivery", files: [...delivers], accounts },
          onApproval: () => accountConsent.allow(accounts),
          onRefusal: () => accountConsent.refuse(accounts),
        },
      ];
    }
    isTold = true;
    return [{ description, isMinor: true, unasked: CHECK_FIRST }];
  };
}
