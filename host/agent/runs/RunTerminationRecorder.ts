import type { AssistantMessage } from "../../../runtime/models/types.ts";
import type { RunTerminationRecord } from "../../../shared/run.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { explainRunFailure } from "./explainRunFailure.ts";

type Reason = RunTerminationRecord["reason"];

interface RuntimeResult {
  /** The run's last answer. */
  finalMessage?: Partial<Pick<AssistantMessage, "responseId" | "errorMessage">> & { stopReason?: string };
  maxTurnsReached?: boolean;
}

const NETWORK_WORDS = /network|econn|socket|timed?\s*out|connection|sse|stream/i;

/** Makes the record of how a run has ended. */
export class RunTerminationRecorder {
  fromRuntimeResult(
    { finalMessage, maxTurnsReached = false }: RuntimeResult,
    { aborted }: { aborted: boolean },
  ): RunTerminationRecord {
    const finishReason = finalMessage?.stopReason?.trim();
    const responseId = finalMessage?.responseId?.trim();
    const detail = finalMessage?.errorMessage?.trim();
    const said = {
      ...(finishReason && { finishReason }),
      ...(responseId && { responseId }),
      ...(detail && { detail }),
    };
    if (aborted || finishReason?.toLowerCase() === "aborted") return { ...this.userStopped(), ...said };
    const usual = finalMessage ? "model_stop" : "unknown";
    const reason = maxTurnsReached ? "max_turns" : (reasonOf(finishReason, detail) ?? usual);
    return { reason, source: finalMessage ? "model" : "runtime", ...said, at: Date.now() };
  }

  fromError(error: unknown): RunTerminationRecord {
    const detail = messageOf(error);
    let reason: Reason = "error";
    if (/max turns|maximum.*turn/is.test(detail)) reason = "max_turns";
    else if (NETWORK_WORDS.test(detail) || /fetch failed/i.test(detail)) reason = "network_error";
    return { reason, source: "runtime", detail, failure: explainRunFailure(error), at: Date.now() };
  }

  userStopped(): RunTerminationRecord {
    return { reason: "user_stop", source: "user", at: Date.now() };
  }

  unknown(): RunTerminationRecord {
    return { reason: "unknown", source: "runtime", at: Date.now() };
  }
}

function reasonOf(finishReason = "", detail = ""): Reason | undefined {
  switch (finishReason.toLowerCase()) {
    case "length":
      return "max_output_tokens";
    case "tooluse":
    case "tool_use":
      return "tool_calls";
    case "error":
      return NETWORK_WORDS.test(detail) || /fetch/i.test(detail) ? "network_error" : "error";
    default:
      return undefined;
  }
}
