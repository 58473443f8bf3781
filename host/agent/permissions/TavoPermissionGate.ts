import { randomUUID } from "node:crypto";
import type { ExtensionFactory } from "../../../runtime/extensions/ExtensionApi.ts";
import type { Reach } from "../../../runtime/loop/Reach.ts";
import type { JudgedCall } from "../../../runtime/loop/ToolRunner.ts";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import { findDeletions } from "../../../shared/deletions.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import type { PermissionMode } from "../../../shared/run.ts";
import type { ApprovalSubject } from "../../../shared/runEvents.ts";
import { createProgramFileTest, createSecretPathTest } from "../../files/secretPaths.ts";
import { log } from "../../log.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import type { ConfirmRequest } from "../contract/BackendChatEvent.ts";
import { isDestructiveCommand } from "./isDestructiveCommand.ts";
import type { MailConsent } from "./MailConsent.ts";

export interface PermissionGateOptions {
  /** "smart" when absent. */
  permissionMode?: PermissionMode | undefined;
  /** Where the paths of tool calls begin. */
  workspacePath: string;
  /** Absent: mail and signature need nobody's word. */
  mailConsent?: MailConsent | undefined;
  emit(event: ConfirmRequest): void;
  answerTimeoutMs?: number;
}

type Decision =
  | { action: "allow" }
  | { action: "deny"; reason: string }
  /** The description is the question put to the user. */
  | { action: "ask"; description: string; subject?: ApprovalSubject; onApproval?: () => void };

const ALLOW: Decision = { action: "allow" };

const ANSWER_TIMEOUT_MS = 120_000;
const LONGEST_SHOWN_COMMAND = 200;

const ONLY_NAMED =
  "这个定时任务只能给任务内容中写明的地址发邮件。请在结果中告诉用户：在对话中让助手允许该任务给它找到的地址发邮件，以后执行时就能发送";

/** An extension that judges every tool call of a session before it runs. */
export function createTavoPermissionGate(options: PermissionGateOptions): ExtensionFactory {
  const gate = new TavoPermissionGate(options);
  return {
    name: "tavo-permission-gate",
    hidden: true,
    factory: (api) => api.on("tool_call", (call) => gate.runGate(call)),
  };
}

class TavoPermissionGate {
  readonly #options: PermissionGateOptions;
  readonly #matchesSecretPath: (path: string) => Promise<boolean>;
  readonly #isProgramFile: (path: string) => Promise<boolean>;

  constructor(options: PermissionGateOptions) {
    this.#options = options;
    this.#matchesSecretPath = createSecretPathTest(options.workspacePath);
    this.#isProgramFile = createProgramFileTest(options.workspacePath);
  }

  /** Answers nothing when the call may run. */
  async runGate(call: JudgedCall): Promise<{ block: true; reason: string } | undefined> {
    try {
      const reason = await this.#refusal(call);
      return reason === undefined ? undefined : { block: true, reason: `操作被拒绝：${reason}` };
    } catch (error) {
      if (error instanceof Failure) return { block: true, reason: error.message };
      log("permissions", `Could not judge a call of ${call.toolName}:`, error);
      return { block: true, reason: "权限检查失败，操作已阻止" };
    }
  }

  async #refusal({ toolName, input, reach }: JudgedCall): Promise<string | undefined> {
    const decision = await this.#evaluate(reach);
    if (decision.action === "allow") return undefined;
    if (decision.action === "deny") return decision.reason;
    const { description, subject, onApproval } = decision;
    const isApproved = await this.#askUser({ toolName, input: recordOf(input), description, subject });
    if (isApproved) {
      onApproval?.();
      return undefined;
    }
    return isApproved === undefined ? `等待用户确认超时，${description}` : description;
  }

  async #evaluate(reach: Reach): Promise<Decision> {
    const { reads = [], writes = [], runs = [], asks } = reach;
    const { workspacePath } = this.#options;
    const places = [...reads, ...writes].map((path) => absolutePath(workspacePath, path));
    // Commands begin in the workspace.
    if (runs.length > 0) places.push(workspacePath);
    await Promise.all(places.map(checkReachable));
    for (const path of [...reads, ...writes]) {
      if (await this.#matchesSecretPath(path)) {
        return { action: "deny", reason: `受保护文件，禁止访问：${path}` };
      }
    }
    for (const path of writes) {
      if (await this.#isProgramFile(path)) {
        return { action: "deny", reason: `程序自己的数据文件只能通过相应的工具或设置修改：${path}` };
      }
    }
    const asksUser = this.#options.permissionMode !== "autonomous";
    const decisions = runs.map((command) => judgeCommand(command.trim(), asksUser));
    if (asks && asksUser) decisions.push({ action: "ask", ...asks });
    if (asksUser) decisions.push(await this.#judgeMail(reach));
    return (
      decisions.find(({ action }) => action === "deny") ??
      decisions.find(({ action }) => action === "ask") ??
      ALLOW
    );
  }

  async #judgeMail({ sends = [], signs }: Reach): Promise<Decision> {
    const { mailConsent } = this.#options;
    if (!mailConsent) return ALLOW;
    if (signs !== undefined) {
      if (!mailConsent.canAsk) return ALLOW;
      const subject = { kind: "signature" as const, text: signs };
      return { action: "ask", description: `修改邮件签名：${signs || "清空"}`, subject };
    }
    if (await mailConsent.covers(sends)) return ALLOW;
    const recipients = sends.flatMap((mail) => mail.recipients);
    const names = recipients.join("、");
    if (!mailConsent.canAsk) return { action: "deny", reason: `没有发邮件给 ${names}。${ONLY_NAMED}` };
    const attachments = sends.flatMap((mail) => mail.attachments);
    const title = sends.map((mail) => mail.subject).join("；");
    const about = { recipients, subject: title, attachments };
    if (sends.some(({ isOfTask }) => isOfTask)) {
      const description = `允许定时任务${title && `「${title}」`}发邮件给 ${names}`;
      return { action: "ask", description, subject: { kind: "task-mail", ...about } };
    }
    const files = attachments.length > 0 ? `，附件：${attachments.join("、")}` : "";
    return {
      action: "ask",
      description: `发送邮件给 ${names}，主题：${title}${files}`,
      subject: { kind: "mail", ...about },
      onApproval: () => mailConsent.give(),
    };
  }

  /** Nothing when no answer came in time. */
  #askUser(
    question: Pick<ConfirmRequest, "toolName" | "input" | "description" | "subject">,
  ): Promise<boolean | undefined> {
    const { emit, answerTimeoutMs = ANSWER_TIMEOUT_MS } = this.#options;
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

function judgeCommand(command: string, asksUser: boolean): Decision {
  const shown = command.slice(0, LONGEST_SHOWN_COMMAND);
  const deletions = findDeletions(command).filter(({ isRecursive }) => isRecursive);
  if (deletions.some(({ isPowerShell }) => isPowerShell) && /[$`*?{}[\]~]/.test(command)) {
    return {
      action: "deny",
      reason:
        "PowerShell 递归删除不允许使用变量、通配符或动态路径。请改用工作区内明确的字面路径（例如 .\\tmp-check），或避免删除操作",
    };
  }
  if (deletions.length > 0) {
    return asksUser
      ? { action: "ask", description: `递归删除操作：${shown}`, subject: { kind: "command", command } }
      : { action: "deny", reason: `递归删除命令已被安全策略阻止：${shown}` };
  }
  return isDestructiveCommand(command) ? { action: "deny", reason: `命令已被安全策略阻止：${shown}` } : ALLOW;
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
