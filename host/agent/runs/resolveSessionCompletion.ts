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
  const isUnanswered = record.reason === "model_stop" && messages.every(saysNothing);
  return isUnanswered ? { record, errorMessage: "模型未返回有效响应" } : { record };
}

/** To the user: who only thinks, has not answered. */
function saysNothing({ role, content }: Message): boolean {
  if (role === "user") return true;
  return content.every((part) => part.type === "thinking" || (part.type === "text" && !part.text.trim()));
}
