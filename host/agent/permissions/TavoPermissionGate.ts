import type { ExtensionFactory, SessionView } from "../../../runtime/extensions/ExtensionApi.ts";
import { findUnsaved, refuseUnsaved } from "../../../runtime/files/refuseUnsaved.ts";
import type { Reach } from "../../../runtime/loop/Reach.ts";
import type { JudgedCall } from "../../../runtime/loop/ToolRunner.ts";
import { presentPath } from "../../../runtime/tools/paths.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import type { ApprovalSubject } from "../../../shared/runEvents.ts";
import type { Workplace } from "../../files/secretPaths.ts";
import { log } from "../../log.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";
import { unsavedFilesBlock } from "../prompt/RunPrompts.ts";
import { askUser } from "./askUser.ts";
import { createPlaceCheck } from "./createPlaceCheck.ts";
import { judgeCommand, shownCommand } from "./judgeCommand.ts";
import { MailQuestions, type MailQuestionsOptions, refused } from "./MailQuestions.ts";

export interface PermissionGateOptions extends Workplace, MailQuestionsOptions {
  /** Lists the files that had unsaved changes when the user gave the order. */
  request: Pick<BackendChatRequest, "unsavedFiles">;
  answerTimeoutMs?: number;
}

interface Question {
  description: string;
  subject?: ApprovalSubject;
}

const ANSWER_TIMEOUT_MS = 120_000;

const NOBODY_TO_ASK = "需要用户同意，而现在没有人能回答。告诉他：可以在 TavoAgent 的窗口里做";

/**
 * An extension that checks every tool call of a session before it runs. It asks the user before a folder or a skill is
 * deleted, before the first mail to somebody, and before his signature or reply address changes. Some calls are refused
 * without a question, such as access to secret files, and commands that wipe a disk. Everything else runs.
 */
export function createTavoPermissionGate(options: PermissionGateOptions): ExtensionFactory {
  return {
    name: "tavo-permission-gate",
    hidden: true,
    factory: ({ session, on }) => {
      const gate = new TavoPermissionGate(options, session);
      on("tool_call", (call) => gate.runGate(call));
      on("tool_result", () => gate.noteUnsaved());
    },
  };
}

class TavoPermissionGate {
  readonly #options: PermissionGateOptions;
  readonly #findClosedPlace: ReturnType<typeof createPlaceCheck>;
  readonly #mailQuestions: MailQuestions;
  /** The files with unsaved changes of which the agent has been told. */
  readonly #told: string[];

  constructor(options: PermissionGateOptions, session: Pick<SessionView, "messages">) {
    this.#options = options;
    this.#told = [...(options.request.unsavedFiles ?? [])];
    this.#findClosedPlace = createPlaceCheck(options);
    this.#mailQuestions = new MailQuestions(options, session);
  }

  /** Returns undefined if the call may run. */
  async runGate(call: JudgedCall): Promise<{ block: true; reason: string } | undefined> {
    try {
      const reason = (await this.#refusal(call)) ?? (await this.#mailQuestions.refusal(call));
      return reason === undefined ? undefined : { block: true, reason };
    } catch (error) {
      if (error instanceof Failure) return { block: true, reason: error.message };
      log("permissions", `Could not judge a call of ${call.toolName}:`, error);
      return { block: true, reason: "权限检查失败，操作已阻止" };
    }
  }

  /**
   * A note for the agent if the user has begun to edit a file while the agent works. What the agent has read there is
   * outdated. Each file is mentioned only once.
   */
  async noteUnsaved(): Promise<string | undefined> {
    if (!this.#options.rights.hearsMemory) return undefined;
    const untold = (await findUnsaved()).filter((path) => !this.#told.includes(path));
    this.#told.push(...untold);
    return untold.length > 0 ? unsavedFilesBlock(untold) : undefined;
  }

  async #refusal(call: JudgedCall): Promise<string | undefined> {
    const { runs = [] } = call.reach;
    const closed = (await this.#findClosedPlace(call.reach)) ?? (await this.#oldAttachment(call.reach));
    if (closed !== undefined) return refused(closed);
    const { word } = this.#options.rights;
    const questions = questionsAbout(call.reach);
    for (const command of runs) {
      const verdict = judgeCommand(command);
      if (typeof verdict === "object") return refused(verdict.refusal);
      if (verdict === "runs") continue;
      const shown = shownCommand(command);
      if (word === "given") return refused(`递归删除命令已被安全策略阻止：${shown}`);
      questions.push({ description: `递归删除操作：${shown}`, subject: { kind: "command", command } });
    }
    for (const question of word === "given" ? [] : questions) {
      const { description } = question;
      if (word === "refused") return refused(`${description}。${NOBODY_TO_ASK}`);
      const isAllowed = await this.#ask(call, question);
      if (!isAllowed) return refused(isAllowed === false ? description : `等待用户确认超时，${description}`);
    }
    return undefined;
  }

  async #oldAttachment({ reads = [], sends }: Reach): Promise<string | undefined> {
    if (!sends) return undefined;
    const { workspacePath, request } = this.#options;
    const files = await Promise.all(reads.map((path) => presentPath(workspacePath, path)));
    return refuseUnsaved(files, "the mail would take the old content along", request.unsavedFiles);
  }

  #ask({ toolName, input }: JudgedCall, question: Question): Promise<boolean | undefined> {
    const { emit, answerTimeoutMs = ANSWER_TIMEOUT_MS } = this.#options;
    return askUser({ toolName, input: recordOf(input), ...question }, emit, answerTimeoutMs);
  }
}

function questionsAbout({ asks, signs }: Reach): Question[] {
  const questions: Question[] = asks ? [asks] : [];
  if (signs !== undefined) {
    questions.push({
      description: `修改邮件签名：${signs || "清空"}`,
      subject: { kind: "signature", text: signs },
    });
  }
  return questions;
}
