import type { Message } from "../../../runtime/models/types.ts";
import type { RunTerminationRecord } from "../../../shared/run.ts";
import { RunTerminationRecorder } from "./RunTerminationRecorder.ts";
import { sanitizeErrorMessage } from "./sanitizeErrorMessage.ts";

/** How a turn ended that nobody stopped, from the messages that it added to its session. */
export function resolveSessionCompletion(messages: readonly Message[]): {
  record: RunTerminationRecord;
  errorMessage?: string;
} {
  const finalMessage = messages.findLast((message) => message.role === "assistant");
  const record = new RunTerminationRecorder().fromRuntimeResult({ finalMessage }, { aborted: false });
  if (record.reason === "error" || record.reason === "network_error") {
    return { record, errorMessage: sanitizeErrorMessage(record.detail ?? "模型服务返回错误") };
  }
  // A command that an extension runs may say nothing at all, a model may not.
  const isUnanswered = messages.length > 0 && messages.every(isEmptyOrOwn);
  return isUnanswered ? { record, errorMessage: "模型未返回有效响应" } : { record };
}

function isEmptyOrOwn({ role, content }: Message): boolean {
  return role === "user" || content.length === 0;
}
