import type { ExtensionFactory, SessionView } from "../../../runtime/extensions/ExtensionApi.ts";
import type { Reach } from "../../../runtime/loop/Reach.ts";
import type { JudgedCall } from "../../../runtime/loop/ToolRunner.ts";
import type { Message } from "../../../runtime/models/types.ts";
import { wordsOf } from "../../../runtime/sessions/wordsOf.ts";
import { KnownFiles } from "../../../runtime/tools/KnownFiles.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { log } from "../../log.ts";
import type { ConfirmRequest } from "../contract/BackendChatEvent.ts";
import { AccountConsent } from "./AccountConsent.ts";
import type { AllowedAccounts } from "./AllowedAccounts.ts";
import { askUser } from "./askUser.ts";
import { createCostCheck } from "./createCostCheck.ts";
import { createPlaceCheck } from "./createPlaceCheck.ts";
import { JudgedRun, type JudgedRunOptions } from "./JudgedRun.ts";
import type { MailConsent } from "./MailConsent.ts";
import { type FindQuestions, Forbidden, type Question, Unfit } from "./Question.ts";
import { aboutAddresses } from "./questions/aboutAddresses.ts";
import { aboutChatMessages } from "./questions/aboutChatMessages.ts";
import { aboutCommands } from "./questions/aboutCommands.ts";
import { aboutDeliveries } from "./questions/aboutDeliveries.ts";
import { aboutOldFiles, aboutOthersFiles } from "./questions/aboutFiles.ts";
import { aboutGuesses } from "./questions/aboutGuesses.ts";
import { aboutLessons } from "./questions/aboutLessons.ts";
import { aboutMails } from "./questions/aboutMails.ts";
import { aboutPrograms } from "./questions/aboutPrograms.ts";
import { aboutUploads } from "./questions/aboutUploads.ts";

export interface PermissionGateOptions extends JudgedRunOptions {
  mailConsent: Pick<
    MailConsent,
    "judge" | "toOthers" | "strangersIn" | "pricesClaimedIn" | "allow" | "allowTask" | "refuse"
  >;
  allowedAccounts: Pick<AllowedAccounts, "read" | "allow" | "refuse">;
  emit(event: ConfirmRequest): void;
  answerTimeoutMs?: number;
}

const ANSWER_TIMEOUT_MS = 120_000;
/** For one whose phone is in his pocket. */
const UNATTENDED_TIMEOUT_MS = 600_000;

const NOBODY_TO_ASK = "需要用户同意，而现在没有人能回答。不要换个办法去做；在结果中说明没有做什么、为什么";
const REFUSED = "用户不同意。不要再试，也不要换个办法去做；他会告诉你想怎样";
const COMPARE_FIRST = "没有办：先把账号与用户自己的资料核对。那里是别的，就改用那个；没有错，就原样再做一次";
const UNANSWERED = "用户还没有回答（他若写了别的，你接着就会读到）。这一轮不要再试，只说明还没做什么";

/** An extension that judges every tool call of a session before it runs. */
export function createTavoPermissionGate(options: PermissionGateOptions): ExtensionFactory {
  return {
    name: "tavo-permission-gate",
    hidden: true,
    factory: ({ session, on }) => {
      const gate = new TavoPermissionGate(options, session);
      let start: number | undefined;
      on("turn_start", () => {
        start ??= session.messages.length;
      });
      on("tool_call", (call) => gate.runGate(call));
      on("turn_ending", () => gate.objectToEnd(session.messages.slice(start)));
    },
  };
}

class TavoPermissionGate {
  readonly #options: PermissionGateOptions;
  readonly #accountConsent: AccountConsent;
  readonly #checkPlaces: ReturnType<typeof createPlaceCheck>;
  readonly #checkCosts: ReturnType<typeof createCostCheck>;
  /** The first of them that has a question speaks for all. */
  readonly #aboutChanges: FindQuestions[];
  readonly #aboutWhatLeaves: FindQuestions[];
  readonly #aboutDeliveries: ReturnType<typeof aboutDeliveries>;
  /** Each further question would hold up the chat as long again. */
  #isUserAway = false;

  constructor(options: PermissionGateOptions, session: Pick<SessionView, "messages">) {
    const run = new JudgedRun(options, session);
    const accountConsent = new AccountConsent(run, options.allowedAccounts);
    this.#options = options;
    this.#accountConsent = accountConsent;
    this.#checkPlaces = createPlaceCheck(run);
    this.#checkCosts = createCostCheck(run, options.mailConsent);
    this.#aboutChanges = [
      ({ reach }) => [...aboutCommands(reach), ...aboutSettings(reach)],
      aboutLessons(run, options.mailConsent, accountConsent),
      aboutOthersFiles(run),
      aboutOldFiles(run),
      aboutGuesses(run),
      aboutAddresses(run, accountConsent),
    ];
    this.#aboutWhatLeaves = [
      aboutMails(run, options.mailConsent, accountConsent),
      aboutChatMessages(run, accountConsent),
      aboutUploads(run, options.mailConsent, accountConsent),
      aboutPrograms(run),
    ];
    this.#aboutDeliveries = aboutDeliveries(run, accountConsent);
  }

  /** Answers nothing when the call may run. */
  async runGate(call: JudgedCall): Promise<{ block: true; reason: string } | undefined> {
    try {
      await this.#checkPlaces(call.reach);
      await this.#checkCosts(call.reach);
      const reason = await this.#refusal(call, await this.#questionsFor(call));
      return reason === undefined ? undefined : { block: true, reason: `操作被拒绝：${reason}` };
    } catch (error) {
      if (error instanceof Forbidden) return { block: true, reason: `操作被拒绝：${error.message}` };
      if (error instanceof Failure || error instanceof Unfit) return { block: true, reason: error.message };
      log("permissions", `Could not judge a call of ${call.toolName}:`, error);
      return { block: true, reason: "权限检查失败，操作已阻止" };
    }
  }

  /** What a run has made reaches the user with its answer, whether a call has handed it over or not. */
  async objectToEnd(turn: readonly Message[]): Promise<string | undefined> {
    const answer = turn.findLast(({ role }) => role === "assistant");
    const questions = await this.#aboutDeliveries(new KnownFiles(turn).made, answer ? wordsOf(answer) : "");
    const delivery = { toolName: "present", input: {}, check: async () => {} };
    const reason = await this.#refusal(delivery, questions).catch(messageOf);
    return reason && `[自动提示，不是用户说的：${reason}。最后把答复完整地重写一遍]`;
  }

  async #questionsFor(call: JudgedCall): Promise<Question[]> {
    const questions: Question[] = [];
    for (const find of this.#aboutChanges) {
      if (questions.length === 0) questions.push(...(await find(call)));
    }
    for (const find of this.#aboutWhatLeaves) questions.push(...(await find(call)));
    return questions;
  }

  async #refusal(
    call: Pick<JudgedCall, "toolName" | "input" | "check">,
    all: Question[],
  ): Promise<string | undefined> {
    const { rights, emit, answerTimeoutMs } = this.#options;
    const { word, isUnattended } = rights;
    const questions = all.filter(({ isRisky, isOptional }) =>
      word === "given" ? isRisky : word === "asked" || !isOptional,
    );
    const [first] = questions;
    const isUnchecked = ({ subject }: Question) =>
      subject && "accounts" in subject && this.#accountConsent.areNew(subject.accounts);
    const unchecked = word === "given" && all.find(isUnchecked);
    if (unchecked) return `${unchecked.description}。${COMPARE_FIRST}`;
    if (!first) return undefined;
    if (word === "refused" || first.isMinor) return `${first.description}。${first.unasked ?? NOBODY_TO_ASK}`;
    if (word === "given") return `已被安全策略阻止：${first.description}`;
    // He would allow what can't be done, and the model would take that for his leave.
    await call.check().catch((error: unknown) => {
      throw new Unfit(messageOf(error));
    });
    const { toolName, input } = call;
    const timeoutMs = answerTimeoutMs ?? (isUnattended ? UNATTENDED_TIMEOUT_MS : ANSWER_TIMEOUT_MS);
    for (const { description, subject, denied = REFUSED, isOptional, onApproval, onRefusal } of questions) {
      const question = { toolName, input: recordOf(input), description, subject };
      const isApproved = this.#isUserAway ? undefined : await askUser(question, emit, timeoutMs);
      if (isApproved) {
        await onApproval?.();
        continue;
      }
      await onRefusal?.(isApproved === false);
      if (isApproved === undefined) this.#isUserAway = isUnattended;
      if (isOptional) continue;
      if (isApproved === undefined) throw new Unfit(`${UNANSWERED}：${description}`);
      return `${description}。${denied}`;
    }
    return undefined;
  }
}

function aboutSettings({ asks, signs }: Reach): Question[] {
  const questions: Question[] = asks ? [asks] : [];
  if (signs === undefined) return questions;
  const description = `修改邮件签名：${signs || "清空"}`;
  return [...questions, { description, subject: { kind: "signature", text: signs } }];
}
