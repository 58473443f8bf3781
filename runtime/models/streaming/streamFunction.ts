import { Failure, ownReportOf, reportOf } from "../../../shared/failures/Failure.ts";
import type { Model, ModelContext, StreamEvent, StreamFunction, StreamOptions } from "../types.ts";
import { Answer } from "./Answer.ts";
import { asEventStream } from "./asEventStream.ts";
import {
  cancelled,
  explained,
  failedResponse,
  invalidAddress,
  thrownFailure,
  unfinished,
  withoutKey,
} from "./failures.ts";

export interface ModelCall {
  model: Model;
  context: ModelContext;
  options: StreamOptions;
  /** The `fetch` function that the vendor's client library has to use. */
  fetch: typeof globalThis.fetch;
  answer: Answer;
}

/**
 * Settings for the client libraries of all vendors. They must not repeat requests: only the caller knows what the user
 * has already seen of an answer.
 */
export const MODEL_REQUEST_POLICY = {
  maxRetries: 0,
  /** Milliseconds until the answer must have begun. */
  timeout: 600_000,
  logLevel: "off",
  // This is safe, because pages only hold the user's keys in memory and send their calls through the host.
  dangerouslyAllowBrowser: true,
} as const;

/** Makes a reader of one wire format into a stream that always ends with "done" or "error", and never throws. */
export function streamFunction(read: (call: ModelCall) => AsyncIterable<StreamEvent>): StreamFunction {
  return async function* stream(model, context, options) {
    const answer = new Answer(model);
    // Keeps the original error: the vendors' client libraries wrap it, and lose its body and headers.
    let transportFailure: unknown;
    const send = options.fetch ?? globalThis.fetch;
    const fetch: typeof globalThis.fetch = async (input, init) => {
      const response = await send(input, init);
      try {
        if (!response.ok) throw await failedResponse(response);
        return await asEventStream(response, model.api);
      } catch (failure) {
        transportFailure = failure;
        throw failure;
      }
    };
    try {
      // Without an address the clients would call their own vendor, with a key that belongs to another one.
      if (!URL.canParse(model.baseUrl)) throw invalidAddress(model.baseUrl);
      yield* read({ model, context, options, fetch, answer });
      // The client libraries end an aborted stream as if it were complete.
      if (options.signal?.aborted) throw cancelled();
      if (!answer.stopReason && !mayEndSilently(model, answer)) throw unfinished();
      yield { type: "done", message: answer.finished() };
    } catch (thrown) {
      const failure = options.signal?.aborted ? cancelled() : (transportFailure ?? thrown);
      yield streamFailure(model, failure, options.apiKey, answer);
    }
  };
}

/** The last event of a call that failed, with what had arrived until then. */
export function streamFailure(
  model: Model,
  thrown: unknown,
  apiKey?: string,
  answer = new Answer(model),
): StreamEvent {
  const error = explained(withoutKey(thrownFailure(thrown), apiKey));
  const reason = error.code === "cancelled" ? "aborted" : "error";
  // If something has arrived, the address is right. So the user should read that the answer broke off, not that the
  // server cannot be reached.
  const hasBrokenOff = error.code === "network_error" && !answer.isEmpty;
  const failure = hasBrokenOff ? reportOf(new Failure("models.answerBrokenOff")) : ownReportOf(error);
  const message = answer.message({ stopReason: reason, errorMessage: error.message, failure });
  return { type: "error", reason, error, message };
}

/** Some servers never send a finish reason. But an answer that is also empty has got lost, whatever the server. */
function mayEndSilently(model: Model, answer: Answer): boolean {
  return model.compat?.supportsFinishReason === false && !answer.isEmpty;
}
