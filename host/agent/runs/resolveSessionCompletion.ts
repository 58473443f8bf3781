import { sanitizeRuntimeProviderId } from "../../../runtime/models/catalogue/builtinProviders.ts";
import type { Message } from "../../../runtime/models/types.ts";
import { Failure, type FailureReport } from "../../../shared/failures/Failure.ts";
import { HOSTED_PROVIDER_ID } from "../../../shared/providers.ts";
import type { RunTerminationRecord } from "../../../shared/run.ts";
import { explainRunFailure } from "./explainRunFailure.ts";
import { RunTerminationRecorder } from "./RunTerminationRecorder.ts";

const HOSTED_MODELS = sanitizeRuntimeProviderId(HOSTED_PROVIDER_ID);

/** Failures for which clients of the API get the program's own message, even if the vendor or system has sent one. */
const OUR_OWN = ["models.insufficientBalance", "models.hostedBalanceUsedUp", "models.answerBrokenOff"];

/** How a turn has ended, judged by the messages that it has added to its session. Not for turns that were stopped. */
export function resolveSessionCompletion(messages: readonly Message[]): {
  record: RunTerminationRecord;
  /** Why there is no answer. */
  failure?: FailureReport;
} {
  const finalMessage = messages.findLast((message) => message.role === "assistant");
  const record = new RunTerminationRecorder().fromRuntimeResult({ finalMessage }, { aborted: false });
  if (record.reason === "error" || record.reason === "network_error") {
    const isHosted = finalMessage?.provider === HOSTED_MODELS;
    const said = finalMessage?.failure ? finalMessage : (record.detail ?? new Failure("models.failed"));
    const explained = explainRunFailure(said, isHosted);
    return { record: { ...record, failure: explained }, failure: toldToClients(explained, record.detail) };
  }
  // A model must have said something. A command that an extension has run need not.
  const isUnanswered = record.reason === "model_stop" && messages.every(saysNothing);
  return isUnanswered
    ? { record, failure: { message: "模型未返回有效响应", code: "models.emptyAnswer" } }
    : { record };
}

/**
 * Clients of the API get the vendor's own message. The program's window explains it instead, with the text in the
 * record of the run's end.
 */
function toldToClients(explained: FailureReport, detail: string | undefined): FailureReport {
  const { code, message } = explained;
  const isOurs = !code || OUR_OWN.includes(code) || message === detail;
  return isOurs || !detail ? explained : explainRunFailure(detail);
}

/** Whether the user sees nothing of a message. Reasoning alone is no answer for him. */
function saysNothing({ role, content }: Message): boolean {
  if (role === "user") return true;
  return content.every((part) => part.type === "thinking" || (part.type === "text" && !part.text.trim()));
}
