import type { PermissionOption } from "@agentclientprotocol/sdk";
import { type FailureReport, inEnglish } from "../../../shared/failures/Failure.ts";
import type { ConfirmRequest } from "../contract/BackendChatEvent.ts";

/** No editor says which language its user reads; the system does. */
const readsChinese = () => navigator.language.startsWith("zh");

export function failureInWords(failure: FailureReport): string {
  return readsChinese() ? failure.message : inEnglish(failure);
}

export function errorLine(failure: FailureReport): string {
  return `${readsChinese() ? "[错误]" : "[Error]"} ${failureInWords(failure)}`;
}

/** In the place of a picture whose file is gone. */
export function lostImage(): string {
  return readsChinese()
    ? "[图片附件已不可用，无法恢复图片内容。]"
    : "[The attached picture is no longer available.]";
}

/** What the user is asked to allow. */
export function questionInWords({
  description,
  subject,
}: Pick<ConfirmRequest, "description" | "subject">): string {
  if (readsChinese()) return description;
  if (subject?.kind === "command") return `Delete whole folders: ${subject.command}`;
  if (subject?.kind === "skill-removal") return `Remove the skill "${subject.name}"`;
  if (subject?.kind === "lesson") return `Change what the agent does later: ${subject.text}`;
  return description;
}

export function permissionOptions(): PermissionOption[] {
  const [allow, reject] = readsChinese() ? ["允许一次", "拒绝"] : ["Allow once", "Reject"];
  return [
    { optionId: "allow_once", name: allow, kind: "allow_once" },
    { optionId: "reject_once", name: reject, kind: "reject_once" },
  ];
}
