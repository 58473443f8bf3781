import { sanitizeRuntimeProviderId } from "../../../runtime/models/catalogue/builtinProviders.ts";
import type { Message } from "../../../runtime/models/types.ts";
import { Failure, type FailureReport } from "../../../shared/failures/Failure.ts";
import { HOSTED_PROVIDER_ID } from "../../../shared/providers.ts";
import type { RunTerminationRecord } from "../../../shared/run.ts";
import { explainRunFailure } from "./explainRunFailure.ts";
import { RunTerminationRecorder } from "./RunTerminationRecorder.ts";

const HOSTED_MODELS = sanitizeRuntimeProviderId(HOSTED_PROVIDER_ID);

/** These are told in our words, although the vendor or the system has said something too. */
const OUR_OWN = ["models.insufficientBalance", "models.hostedBalanceUsedUp", "models.answerBrokenOff"];

/** How a turn ended that nobody stopped, from the messages that it added to its session. */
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
  // A command that an extension runs may say nothing at all, a model may not.
  const isUnanswered = record.reason === "model_stop" && messages.every(saysNothing);
  return isUnanswered
    ? { record, failure: { message: "模型未返回有效响应", code: "models.emptyAnswer" } }
    : { record };
}

/** Clients of the API read the vendor's own words. The window gets what they mean, with the record of the run's end. */
function toldToClients(explained: FailureReport, detail: string | undefined): FailureReport {
  const { code, message } = explained;
  const isOurs = !code || OUR_OWN.includes(code) || message === detail;
  return isOurs || !detail ? explained : explainRunFailure(detail);
}

/** To the user: who only thinks, has not answered. */
function saysNothing({ role, content }: Message): boolean {
  if (role === "user") return true;
  return content.every((part) => part.type === "thinking" || (part.type === "text" && !part.text.trim()));
}
