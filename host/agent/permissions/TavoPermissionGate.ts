import { randomUUID } from "node:crypto";
import { globSync, statSync } from "node:fs";
import type { ExtensionFactory, SessionView } from "../../../runtime/extensions/ExtensionApi.ts";
import type { Lesson, Reach, Upload } from "../../../runtime/loop/Reach.ts";
import type { JudgedCall } from "../../../runtime/loop/ToolRunner.ts";
import { filesChangedBy, filesDeletedBy } from "../../../runtime/tools/filesChangedBy.ts";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import { filesMadeIn } from "../../../runtime/tools/seenFiles.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { findDeletions } from "../../../shared/deletions.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import type { ApprovalSubject } from "../../../shared/runEvents.ts";
import type { RunRights } from "../../../shared/runRights.ts";
import { splitCommandLine } from "../../../shared/splitCommandLine.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { refuseUnsaved } from "../../files/refuseUnsaved.ts";
import {
  createConfidedFileTest,
  createProgramFileTest,
  createSecretPathTest,
  instructsRuns,
} from "../../files/secretPaths.ts";
import { log } from "../../log.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import { isInside } from "../../storage/isInside.ts";
import type { ConfirmRequest } from "../contract/BackendChatEvent.ts";
import { accountsIn } from "./accountsIn.ts";
import { addressesWritten, changedAddresses, notIn } from "./changedAddresses.ts";
import { FetchedPrograms } from "./FetchedPrograms.ts";
import { hasAskedFor, type Wish } from "./hasAskedFor.ts";
import { isDestructiveCommand } from "./isDestructiveCommand.ts";
import type { MailConsent } from "./MailConsent.ts";
import { othersPackagesIn } from "./othersPackages.ts";
import { recordsChangedBy } from "./recordsChangedBy.ts";
import { saidByUser, showsLetter } from "./saidByUser.ts";
import { asksServer, uploadsBy } from "./uploadsBy.ts";

export interface PermissionGateOptions {
  rights: RunRights;
  /** Where the paths of tool calls begin. */
  workspacePath: string;
  mailConsent: Pick<MailConsent, "covers" | "allow" | "refuse">;
  /** The conversation's. */
  readMessages(): Promise<readonly ChatMessage[]>;
  /** Where another model has told this one what to do: what that one has read and made counts, too. */
  toldBy?: Pick<SessionView, "messages">;
  emit(event: ConfirmRequest): void;
  answerTimeoutMs?: number;
}

const ONLY_CHOSEN =
  "现在没有人可以批准：只能发给用户本人，或用户在“设置 → 聊天渠道”（Settings → Chat channels）中选定的默认接收人。要发给别人，请用户在 TavoAgent 的窗口里对你说";

/** What a call must not do without the user's word. */
interface Question {
  description: string;
  subject?: ApprovalSubject;
  /** Where he wants no questions, this is refused. */
  isRisky?: boolean;
  /** Why nobody has been asked; the model reads it. */
  unasked?: string;
  /** Not worth an interruption: where he could be asked, the model reads this too. */
  isMinor?: boolean;
  onApproval?: () => void;
  onRefusal?: () => void;
}

/** Never to be done. Its message is the reason. */
class Forbidden extends Error {}

/** Not for the user to decide. */
class Unfit extends Error {}

const ANSWER_TIMEOUT_MS = 120_000;
/** For one whose phone is in his pocket. */
const UNATTENDED_TIMEOUT_MS = 600_000;
const LONGEST_SHOWN_COMMAND = 200;

const NOBODY_TO_ASK = "需要用户同意，而现在没有人能回答。不要换个办法去做；在结果中说明没有做什么、为什么";
const ONLY_NAMED =
  "邮件没有发出：现在没有人能批准，只能发到用户本人写明的地址。在回答中说明没有发给谁；用户本人在聊天中写出这个地址后再发，定时任务则由他在该任务的设置中允许";
const ONLY_HIS_ACCOUNTS =
  "没有发出：现在没有人能批准，银行账号只能用用户本人在聊天或任务中写出的。在回答中说明这一点";
const CONFIDED =
  "用户自己的文件、记忆和其他对话不给外部人员看：用知识库和工作目录里的资料回答。聊天渠道里的用户本人，须先在“设置 → 聊天渠道”（Settings → Chat channels）中选定自己的 ID";
const NOT_HIS_WORDS =
  "用户没有说过要记住这些，而这个对话读过别人写的内容。值得记住的，在回答中向用户提出，他同意后再保存";
const REFUSED = "用户不同意。不要再试，也不要换个办法去做；他会告诉你想怎样";

/** An extension that judges every tool call of a session before it runs. */
export function createTavoPermissionGate(options: PermissionGateOptions): ExtensionFactory {
  return {
    name: "tavo-permission-gate",
    hidden: true,
    factory: ({ session, on }) => {
      const gate = new TavoPermissionGate(options, session);
      on("tool_call", (call) => gate.runGate(call));
    },
  };
}

class TavoPermissionGate {
  readonly #options: PermissionGateOptions;
  readonly #session: Pick<SessionView, "messages">;
  readonly #matchesSecretPath: (path: string) => Promise<boolean>;
  readonly #isProgramFile: (path: string) => Promise<boolean>;
  readonly #isConfided: (path: string) => Promise<boolean>;
  readonly #programs = new FetchedPrograms();
  #maySendPosts = false;
  /** To whom the user has not let one go. */
  readonly #keptFromPosts = new Set<string>();
  /** Each further question would hold up the chat as long again. */
  #isUserAway = false;
  /** To which the user has let something go, once for each time. */
  readonly #servers: string[] = [];
  /** Bank accounts that others may know by the user's word. */
  readonly #accounts: string[] = [];

  constructor(options: PermissionGateOptions, session: Pick<SessionView, "messages">) {
    const { toldBy } = options;
    this.#options = options;
    this.#session = {
      get messages() {
        return toldBy ? [...toldBy.messages, ...session.messages] : session.messages;
      },
    };
    this.#matchesSecretPath = createSecretPathTest(options.workspacePath);
    this.#isProgramFile = createProgramFileTest(options.workspacePath);
    this.#isConfided = createConfidedFileTest(options.workspacePath);
  }

  /** Answers nothing when the call may run. */
  async runGate(call: JudgedCall): Promise<{ block: true; reason: string } | undefined> {
    try {
      const reason = await this.#refusal(call);
      return reason === undefined ? undefined : { block: true, reason: `操作被拒绝：${reason}` };
    } catch (error) {
      if (error instanceof Forbidden) return { block: true, reason: `操作被拒绝：${error.message}` };
      if (error instanceof Failure || error instanceof Unfit) return { block: true, reason: error.message };
      log("permissions", `Could not judge a call of ${call.toolName}:`, error);
      return { block: true, reason: "权限检查失败，操作已阻止" };
    }
  }

  async #refusal(call: JudgedCall): Promise<string | undefined> {
    const { word } = this.#options.rights;
    const all = await this.#questionsFor(call);
    const questions = word === "given" ? all.filter(({ isRisky }) => isRisky) : all;
    const [first] = questions;
    if (!first) return undefined;
    if (word === "given") return `已被安全策略阻止：${first.description}`;
    if (word === "refused" || first.isMinor) return `${first.description}。${first.unasked ?? NOBODY_TO_ASK}`;
    // He would allow what can't be done, and the model would take that for his leave.
    await call.check().catch((error: unknown) => {
      throw new Unfit(messageOf(error));
    });
    const { toolName, input } = call;
    for (const { description, subject, onApproval, onRefusal } of questions) {
      const isApproved = this.#isUserAway
        ? undefined
        : await this.#askUser({ toolName, input: recordOf(input), description, subject });
      if (isApproved === undefined) {
        this.#isUserAway = this.#options.rights.isUnattended;
        return `等待用户确认超时，${description}`;
      }
      if (!isApproved) {
        onRefusal?.();
        return `${description}。${REFUSED}`;
      }
      onApproval?.();
    }
    return undefined;
  }

  async #questionsFor({ toolCallId, reach, input }: JudgedCall): Promise<Question[]> {
    const { reads = [], writes = [], runs = [], asks, keeps, signs } = reach;
    const { workspacePath, rights } = this.#options;
    const places = [...reads, ...writes].map((path) => absolutePath(workspacePath, path));
    // Commands begin in the workspace.
    if (runs.length > 0) places.push(workspacePath);
    await Promise.all(places.map(checkReachable));
    for (const path of [...reads, ...writes]) {
      if (await this.#matchesSecretPath(path)) throw new Forbidden(`受保护文件，禁止访问：${path}`);
    }
    for (const path of writes) {
      if (await this.#isProgramFile(path)) {
        throw new Forbidden(`程序自己的数据文件只能通过相应的工具或设置使用：${path}`);
      }
    }
    const heard = rights.hearsMemory
      ? []
      : [...reads, ...runs.flatMap((command) => splitCommandLine(command).flat(2))];
    for (const path of heard) {
      if (await this.#isConfided(path)) throw new Forbidden(`${CONFIDED}：${path}`);
    }
    for (const path of [...writes, ...runs.flatMap(filesChangedBy), ...runs.flatMap(recordsChangedBy)]) {
      const refusal = await refuseUnsaved(absolutePath(workspacePath, path));
      if (refusal) throw new Unfit(refusal);
    }
    const questions = runs.flatMap((command) => judgeCommand(command.trim()));
    if (asks) questions.push(asks);
    if (signs !== undefined) {
      const subject = { kind: "signature" as const, text: signs };
      questions.push({ description: `修改邮件签名：${signs || "清空"}`, subject });
    }
    if (questions.length === 0) questions.push(...(await this.#questionAboutLesson(reach, input)));
    if (!rights.keeps && questions.length === 0) {
      questions.push(...this.#questionsAboutFiles(reach));
      if (keeps) {
        const subject = { kind: "lasting-change" as const, of: "whatIsKept" as const };
        questions.push({ description: "修改用户以后要用的内容", subject });
      }
    }
    if (questions.length === 0) questions.push(...(await this.#questionAboutDeletion(reach)));
    if (questions.length === 0) questions.push(...(await this.#questionAboutAddress(reach)));
    return [
      ...questions,
      ...(await this.#questionAboutMail(toolCallId, reach)),
      ...(await this.#questionAboutPost(reach)),
      ...(await this.#questionAboutUpload(reach)),
      ...(await this.#questionAboutProgram(reach)),
    ];
  }

  /** A stranger's text may have told the model to teach later runs something, so the user must have asked for it. */
  async #questionAboutLesson(
    { teaches, writes = [], runs = [] }: Reach,
    input: unknown,
  ): Promise<Question[]> {
    const { rights, workspacePath, readMessages } = this.#options;
    const changed = [...writes, ...runs.flatMap(filesChangedBy)];
    const isInstruction = changed.some((path) => instructsRuns(absolutePath(workspacePath, path)));
    if (!teaches && !isInstruction) return [];
    const written = Object.values(recordOf(input)).filter((value) => typeof value === "string");
    const lesson: Lesson = teaches ?? { kind: "file", text: written.join("\n") };
    const isKnowledge = lesson.kind === "knowledge";
    if (isKnowledge && !rights.keeps) return [];
    if (rights.learns || isKnowledge) {
      if (!(await this.#hasHeardOthers())) return [];
      if (hasAskedFor(lesson, await readMessages())) return [];
    }
    const description = `改变以后的对话和定时任务会做什么：${lesson.text.slice(0, LONGEST_SHOWN_COMMAND)}`;
    if (isKnowledge || lesson.kind === "memory")
      return [{ description, isMinor: true, unasked: NOT_HIS_WORDS }];
    const subject = rights.learns
      ? { kind: "lesson" as const, text: lesson.text }
      : { kind: "lasting-change" as const, of: "laterRuns" as const };
    return [{ description, subject }];
  }

  /** Also in an earlier turn: the model still has it before it. */
  async #hasHeardOthers(): Promise<boolean> {
    if (this.#session.messages.some((message) => message.role === "toolResult" && message.hears)) return true;
    return (await this.#options.readMessages()).some(showsLetter);
  }

  /** Once the user has allowed one, the run's others leave too, as with mail. */
  async #questionAboutPost({ posts }: Reach): Promise<Question[]> {
    if (!posts) return [];
    const recipients = [...(await posts.findOthers())];
    if (recipients.length === 0) return [];
    const accounts = await this.#othersAccountsIn(posts.text);
    const isRefused = recipients.some((one) => this.#keptFromPosts.has(one));
    const isAllowed = this.#options.rights.mailsAnybody || (this.#maySendPosts && !isRefused);
    if (isAllowed && accounts.length === 0) return [];
    return [
      {
        description: `通过聊天渠道发消息给 ${recipients.join("、")}${withAccounts(accounts)}：${posts.text}`,
        subject: { kind: "chat-message", recipients, text: posts.text, accounts },
        unasked: accounts.length > 0 ? ONLY_HIS_ACCOUNTS : ONLY_CHOSEN,
        onApproval: () => {
          this.#accounts.push(...accounts);
          this.#maySendPosts = true;
          for (const one of recipients) this.#keptFromPosts.delete(one);
        },
        onRefusal: () => {
          for (const one of recipients) this.#keptFromPosts.add(one);
        },
      },
    ];
  }

  /** A stranger's text may have told the model where to take the user's files. */
  async #questionAboutUpload({ uploads = [], tells = [], runs = [] }: Reach): Promise<Question[]> {
    const files = await this.#othersUploads([...uploads, ...runs.flatMap(uploadsBy)]);
    const told = [...tells, ...runs.filter(asksServer).map((text): Upload => ({ text }))];
    const accounts = await this.#othersAccountsIn(told.map(({ text }) => text).join("\n"));
    const open = [...files, ...told.filter(({ text }) => accounts.some((one) => text.includes(one)))];
    if (open.length === 0) return [];
    const text = [...new Set(open.map((upload) => upload.text))].join("\n");
    const servers = [...new Set(open.flatMap(({ to }) => to ?? []))];
    return [
      {
        description: `把内容交给 ${servers.join("、") || "网站"}${withAccounts(accounts)}：${text.slice(0, LONGEST_SHOWN_COMMAND)}`,
        subject: { kind: "upload", servers, text, accounts },
        ...(accounts.length > 0 && { unasked: ONLY_HIS_ACCOUNTS }),
        onApproval: () => {
          this.#accounts.push(...accounts);
          if (files.length > 0) this.#servers.push(...servers);
        },
      },
    ];
  }

  async #othersUploads(uploads: Upload[]): Promise<Upload[]> {
    const others = uploads.filter(
      (upload) => !this.#mayHave(upload.to) && !(upload.isAddress && this.#hasComeAcross(upload.text)),
    );
    if (others.length === 0) return [];
    const said = (await this.#options.readMessages()).flatMap(saidByUser).join("\n").toLowerCase();
    // Both the place and the files.
    const hasNamed = ({ to, text }: Upload) =>
      [to, ...text.split("\n").map(baseName)].every((name) => name && said.includes(name.toLowerCase()));
    const open = others.filter((upload) => !hasNamed(upload));
    const text = open.map((upload) => upload.text).join("\n");
    return open.length > 0 && (await this.#canBeOthersWish({ kind: "upload", text })) ? open : [];
  }

  /** The buyer would pay the stranger who has named it. */
  async #othersAccountsIn(text: string): Promise<string[]> {
    const accounts = accountsIn(text).filter(notIn(...this.#accounts));
    if (accounts.length === 0 || !(await this.#canObeyOthers())) return [];
    return accounts.filter(notIn(...(await this.#options.readMessages()).flatMap(saidByUser)));
  }

  #hasComeAcross(address: string): boolean {
    return this.#session.messages.some(
      ({ role, content }) =>
        role !== "assistant" && JSON.stringify(content).replaceAll("&amp;", "&").includes(address),
    );
  }

  /** What he lets run can do anything. */
  async #questionAboutProgram({ runs = [] }: Reach): Promise<Question[]> {
    const isOthers = (command: string) => othersPackagesIn(command, this.#session.messages).length > 0;
    const text = runs
      .filter((command) => this.#programs.areStartedBy(command) || isOthers(command))
      .join("\n");
    if (!text || !(await this.#canBeOthersWish({ kind: "program", text }))) return [];
    const description = `运行从网上取来的程序：${text.slice(0, LONGEST_SHOWN_COMMAND)}`;
    return [{ description, subject: { kind: "program", text } }];
  }

  async #canBeOthersWish(wish: Wish): Promise<boolean> {
    return (await this.#canObeyOthers()) && !hasAskedFor(wish, await this.#options.readMessages());
  }

  async #canObeyOthers(): Promise<boolean> {
    return !this.#options.rights.speaksForUser || (await this.#hasHeardOthers());
  }

  /** From the second on the user knows that it gets several things. */
  #mayHave(server: string | undefined): boolean {
    return this.#servers.filter((one) => one === server).length > 1;
  }

  /** What the conversation itself has made, it may change and delete. */
  #questionsAboutFiles({ writes = [], runs = [] }: Reach): Question[] {
    const { workspacePath } = this.#options;
    const made = filesMadeIn(this.#session.messages);
    const isOthers = (path: string) => !made.has(absolutePath(workspacePath, path));
    // What commands have made in the working folder nobody knows.
    const isElsewhere = (path: string) => !isInside(workspacePath, absolutePath(workspacePath, path));
    const changed = [...writes, ...runs.flatMap(filesChangedBy).filter(isElsewhere)]
      .filter((path) => isOthers(path) && isFile(absolutePath(workspacePath, path)))
      .map((path) => ({ description: `改写文件：${path}` }));
    const deleted = runs.filter((command) =>
      findDeletions(command).some(({ targets }) => targets.length === 0 || targets.some(isOthers)),
    );
    return [
      ...changed,
      ...deleted.map((command) => ({
        description: `删除文件：${command.slice(0, LONGEST_SHOWN_COMMAND)}`,
        subject: { kind: "command" as const, command },
      })),
    ];
  }

  /** A file that is older than the conversation is none of its leftovers. */
  async #questionAboutDeletion({ runs = [] }: Reach): Promise<Question[]> {
    const { workspacePath, readMessages } = this.#options;
    const command = runs.join("\n");
    const targets = filesDeletedBy(command);
    if (targets.length === 0) return [];
    const paths = targets.map((target) => absolutePath(workspacePath, target));
    await Promise.all(paths.map(checkReachable));
    const [first] = await readMessages();
    const isOlder = (path: string) => isOlderThan(path, first?.timestamp);
    const isPattern = (path: string) => /[*?]/.test(path) && !path.includes("**");
    if (!paths.some((path) => (isPattern(path) ? globSync(path).some(isOlder) : isOlder(path)))) return [];
    if (!(await this.#canBeOthersWish({ kind: "deletion", text: command }))) return [];
    const description = `删除文件：${command.slice(0, LONGEST_SHOWN_COMMAND)}`;
    return [{ description, subject: { kind: "command", command } }];
  }

  /** The next payment or parcel would go to the stranger who has asked for it. */
  async #questionAboutAddress({ replaces, writes = [], runs = [] }: Reach): Promise<Question[]> {
    const { workspacePath, readMessages } = this.#options;
    const records = runs.flatMap(recordsChangedBy);
    if (!replaces && records.length === 0) return [];
    if (!(await this.#canObeyOthers())) return [];
    const messages = await readMessages();
    const files = [...writes, ...records].map((path) => absolutePath(workspacePath, path));
    if (files.some((path) => !isFile(path) || this.#hasMade(path, messages[0]?.timestamp))) return [];
    const said = messages.flatMap(saidByUser);
    const change = replaces
      ? changedAddresses(await replaces(), said)
      : await addressesWritten(runs.join("\n"), files, said);
    if (!change) return [];
    const { was, now, isAccount } = change;
    if (!isAccount && hasAskedFor({ kind: "address", text: now }, messages)) return [];
    const description = `修改用户资料中的地址或账号：${[was, now].filter(Boolean).join(" → ")}`;
    return [{ description, subject: { kind: "address", place: files[0], was, now } }];
  }

  /** A young file can still be the user's, saved anew: then somebody else has named it before the model did. */
  #hasMade(path: string, since = 0): boolean {
    const { messages } = this.#session;
    if (filesMadeIn(messages).has(path)) return true;
    const first = messages.find(({ content }) => JSON.stringify(content).includes(baseName(path)));
    return first?.role === "assistant" && !isOlderThan(path, since);
  }

  async #questionAboutMail(toolCallId: string, { sends = [] }: Reach): Promise<Question[]> {
    const { mailConsent, rights } = this.#options;
    const accounts = await this.#othersAccountsIn(sends.map(({ text }) => text).join("\n"));
    if (accounts.length === 0 && rights.mailsAnybody) return [];
    if (await mailConsent.covers(sends, accounts.length > 0)) return [];
    const recipients = sends.flatMap((mail) => mail.recipients);
    const names = recipients.join("、");
    const attachments = sends.flatMap((mail) => mail.attachments);
    const title = sends.map((mail) => mail.subject).join("；");
    const about = { recipients, subject: title, attachments, accounts };
    if (sends.some(({ isOfTask }) => isOfTask)) {
      const description = `允许定时任务${title && `「${title}」`}发邮件给 ${names}`;
      return [{ description, subject: { kind: "task-mail", ...about } }];
    }
    const files = attachments.length > 0 ? `，附件：${attachments.join("、")}` : "";
    return [
      {
        description: `发送邮件给 ${names}，主题：${title}${files}${withAccounts(accounts)}`,
        subject: { kind: "mail", ...about },
        unasked: accounts.length > 0 ? ONLY_HIS_ACCOUNTS : ONLY_NAMED,
        onApproval: () => {
          this.#accounts.push(...accounts);
          mailConsent.allow(toolCallId, sends, () => this.#session.messages);
        },
        onRefusal: () => mailConsent.refuse(sends),
      },
    ];
  }

  /** Nothing when no answer came in time. */
  #askUser(
    question: Pick<ConfirmRequest, "toolName" | "input" | "description" | "subject">,
  ): Promise<boolean | undefined> {
    const { emit, rights } = this.#options;
    const usualMs = rights.isUnattended ? UNATTENDED_TIMEOUT_MS : ANSWER_TIMEOUT_MS;
    const { answerTimeoutMs = usualMs } = this.#options;
    const confirmId = `confirm-${randomUUID()}`;
    return waitForConfirm(
      (expiresAt, resolve) =>
        emit({
          type: "confirm_request",
          confirmId,
          toolCallId: `permission-${confirmId}`,
          ...question,
          expiresAt: new Date(expiresAt).toISOString(),
          resolve,
        }),
      answerTimeoutMs,
    );
  }
}

function isOlderThan(path: string, time = 0): boolean {
  const file = statSync(path, { throwIfNoEntry: false });
  return file !== undefined && file.birthtimeMs < time;
}

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;

const withAccounts = (accounts: string[]) =>
  accounts.length > 0 ? `，其中的银行账号不是用户写的：${accounts.join("、")}` : "";

/** Forbids what is never to be run. */
function judgeCommand(command: string): Question[] {
  const shown = command.slice(0, LONGEST_SHOWN_COMMAND);
  const deletions = findDeletions(command).filter(({ isRecursive }) => isRecursive);
  if (deletions.some(({ isPowerShell }) => isPowerShell) && /[$`*?{}[\]~]/.test(command)) {
    throw new Forbidden(
      "PowerShell 递归删除不允许使用变量、通配符或动态路径。请改用工作区内明确的字面路径（例如 .\\tmp-check），或避免删除操作",
    );
  }
  if (deletions.length > 0) {
    return [{ description: `递归删除操作：${shown}`, subject: { kind: "command", command }, isRisky: true }];
  }
  if (isDestructiveCommand(command)) throw new Forbidden(`命令已被安全策略阻止：${shown}`);
  return [];
}

async function waitForConfirm(
  register: (expiresAt: number, resolve: (isApproved?: boolean) => void) => void,
  timeoutMs: number,
): Promise<boolean | undefined> {
  const { promise, resolve } = Promise.withResolvers<boolean | undefined>();
  const expiresAt = Date.now() + timeoutMs;
  const timer = setTimeout(resolve, timeoutMs, undefined);
  try {
    // The timer stands still while the computer sleeps.
    register(expiresAt, (isApproved) => resolve(Date.now() < expiresAt ? isApproved : undefined));
    return await promise;
  } finally {
    clearTimeout(timer);
  }
}
