import type { Upload } from "../../../../runtime/loop/Reach.ts";
import { baseName } from "../../../../shared/fileNames.ts";
import { type AccountConsent, aboutAccounts } from "../AccountConsent.ts";
import { asksServer, uploadsBy } from "../commands/uploadsBy.ts";
import { MOST_NAMED } from "../companiesIn.ts";
import type { JudgedRun } from "../JudgedRun.ts";
import { type FindQuestions, shown } from "../Question.ts";

/** A stranger's text may have told the model where to take the user's files. */
export function aboutUploads(run: JudgedRun, accountConsent: AccountConsent): FindQuestions {
  /** To which the user has let something go, once for each time. */
  const allowed: string[] = [];
  /** From the second on he knows that it gets several things. */
  const mayHave = (server: string | undefined) => allowed.filter((one) => one === server).length > 1;

  async function othersWishes(uploads: Upload[]): Promise<Upload[]> {
    const others = uploads.filter(
      ({ to, text, isAddress }) => !mayHave(to) && !(isAddress && hasComeAcross(run, text)),
    );
    if (others.length === 0) return [];
    const said = (await run.said()).join("\n").toLowerCase();
    // Both the place and the files.
    const hasNamed = ({ to, text }: Upload) =>
      [to, ...text.split("\n").map(baseName)].every((name) => name && said.includes(name.toLowerCase()));
    const open = others.filter((upload) => !hasNamed(upload));
    return open.length > 0 && (await run.canBeOthersWish({ kind: "upload", text: textOf(open) })) ? open : [];
  }

  return async ({ reach: { uploads = [], tells = [], runs = [] } }) => {
    const names = await Promise.all(tells.map(({ text }) => run.companiesIn(text)));
    // Who wants to be registered has not said that a form may ask for his customers.
    const lists = tells.filter(({ to }, at) => (names[at]?.length ?? 0) > MOST_NAMED && !mayHave(to));
    const others = [...uploads, ...runs.flatMap(uploadsBy)];
    const files = [...others, ...lists];
    const open = [...(await othersWishes(others)), ...((await run.canObeyOthers()) ? lists : [])];
    const told = [...tells, ...runs.filter(asksServer).map((text): Upload => ({ text }))];
    const written = run.writtenInto(files.flatMap(({ text }) => text.split("\n")));
    const accounts = await accountConsent.othersIn([written, ...told.map(({ text }) => text)]);
    const tellsAccount = ({ text }: Upload) => accounts.some((one) => text.includes(one));
    const leaving = [...(accounts.length > 0 ? files : open), ...told.filter(tellsAccount)];
    if (leaving.length === 0) return [];
    const text = textOf(leaving);
    const servers = [...new Set(leaving.flatMap(({ to }) => to ?? []))];
    const { note, unasked } = aboutAccounts(accounts);
    return [
      {
        description: `把内容交给 ${servers.join("、") || "网站"}${note}：${shown(text)}`,
        subject: { kind: "upload", servers, text, accounts },
        unasked,
        onApproval: async () => {
          await accountConsent.allow(accounts);
          if (open.length > 0) allowed.push(...servers);
        },
      },
    ];
  };
}

const textOf = (uploads: Upload[]): string => [...new Set(uploads.map(({ text }) => text))].join("\n");

function hasComeAcross({ messages }: JudgedRun, address: string): boolean {
  return messages.some(
    ({ role, content }) =>
      role !== "assistant" && JSON.stringify(content).replaceAll("&amp;", "&").includes(address),
  );
}
