import { mailAddressesIn } from "../../../../shared/mailAddresses.ts";
import { Encounters } from "../Encounters.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import type { FindQuestions } from "../Question.ts";
import { textsIn } from "../textsIn.ts";

const FROM_NOWHERE =
  "你读过的内容里没有这个地址：是猜的就不要写，告诉用户没有找到；确实看到过（如在图片里），就原样再保存一次";

/** Once a guessed address stands among the customers, it looks like one that was found. */
export function aboutGuesses(run: Pick<JudgedRun, "messages">): FindQuestions {
  const toldOf = new Set<string>();
  return ({ reach: { keeps, teaches }, input }) => {
    if (!keeps || teaches) return [];
    const read = new Encounters(run.messages, []).addresses;
    const guessed = mailAddressesIn(textsIn(input)).filter((one) => !read.includes(one) && !toldOf.has(one));
    for (const one of guessed) toldOf.add(one);
    if (guessed.length === 0) return [];
    return [{ description: `没有保存 ${guessed.join("、")}`, isMinor: true, unasked: FROM_NOWHERE }];
  };
}
