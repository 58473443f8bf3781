import { CircleStop, Info } from "lucide-react";
import type { RunTerminationRecord } from "../../../shared/run.ts";
import { useI18n } from "../../shell/i18n/language.ts";

/** How a run ended, when it did not simply finish. */
export function RunNotice({ reason, finishReason, detail }: RunTerminationRecord) {
  const { common } = useI18n().t;
  const texts: Partial<Record<RunTerminationRecord["reason"], string>> = {
    user_stop: common.userStoppedConversation,
    max_output_tokens: common.terminationMaxOutputTokens,
    tool_calls: common.terminationToolCalls,
    max_turns: common.terminationMaxTurns,
    network_error: common.terminationNetworkError,
    error: common.terminationError,
    unknown: common.terminationUnknown,
  };
  const text = texts[reason];
  if (!text) return null;
  const Icon = reason === "user_stop" ? CircleStop : Info;
  return (
    <p role="status" title={finishReason || detail} className="run-notice">
      <Icon size={14} className="shrink-0" />
      {text}
    </p>
  );
}
