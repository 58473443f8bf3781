import { type Event, EventType, type RunErrorEvent, type RunFinishedEvent } from "@ag-ui/core";
import type { ChatRunInput } from "../../../shared/api/chat.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { AgUiInterruptResumeController } from "../confirmations/AgUiInterruptResumeController.ts";
import {
  type Decision,
  type PendingToolConfirmation,
  pushConfirm,
  resolveConfirm,
} from "../confirmations/pendingConfirmations.ts";
import { ConnectionLostError } from "./ConnectionLostError.ts";
import { postAgUiRun } from "./postAgUiRun.ts";
import { readSseStream } from "./readSseStream.ts";

const log = createLogger("backend-chat");

/**
 * Passes on a run's events until the run has ended; fails when the run does. When a tool call needs the user's
 * approval, the host ends the response. The rest of the run comes as the response to his decision. Once he has allowed
 * all mails of the run, he is not asked about the later ones.
 */
export async function followRun(
  input: ChatRunInput,
  firstResponse: ReadableStream<Uint8Array>,
  onEvent: (event: Event) => void,
  signal: AbortSignal,
): Promise<void> {
  const interrupts = new AgUiInterruptResumeController(input);
  let response = firstResponse;
  let mayMail = false;
  for (;;) {
    const finished = await readResponse(response, onEvent, signal);
    const question = finished && interrupts.capture(finished);
    if (!question) return;
    const isAllowed: boolean = mayMail && question.subject?.kind === "mails";
    const decision: Decision =
      isAllowed || (await askUser({ ...question, conversationId: input.threadId }, signal));
    mayMail ||= decision === "all";
    if (signal.aborted) return sendStop(interrupts.createResumeInput(false, "cancelled"));
    response = await postAgUiRun(interrupts.createResumeInput(decision !== false), signal);
  }
}

/** Resolves when the host has closed the response: only then will it take another run of the conversation. */
async function readResponse(
  response: ReadableStream<Uint8Array>,
  onEvent: (event: Event) => void,
  signal: AbortSignal,
): Promise<RunFinishedEvent | undefined> {
  let end: RunFinishedEvent | RunErrorEvent | undefined;
  try {
    for await (const data of readSseStream(response, signal)) {
      const event: Event = JSON.parse(data);
      onEvent(event);
      if (event.type === EventType.RUN_FINISHED || event.type === EventType.RUN_ERROR) end = event;
    }
  } catch (error) {
    if (!end) throw error;
  }
  if (end?.type === EventType.RUN_ERROR) throw new Error(end.message);
  if (!end && !signal.aborted) throw new ConnectionLostError();
  return end;
}

/** Asks for the user's approval. Stopping the run counts as a refusal. */
function askUser(question: Omit<PendingToolConfirmation, "resolve">, signal: AbortSignal): Promise<Decision> {
  return new Promise((resolve) => {
    pushConfirm({ ...question, resolve });
    const refuse = () => resolveConfirm(question.confirmId, false);
    if (signal.aborted) refuse();
    else signal.addEventListener("abort", refuse, { once: true });
  });
}

/**
 * Tells the host that the user has stopped a run which waited for his approval. Such a run has no open response whose
 * closing would end it.
 */
async function sendStop(cancellation: ChatRunInput): Promise<void> {
  try {
    const reader = (await postAgUiRun(cancellation)).getReader();
    await reader.read();
    await reader.cancel();
  } catch (error) {
    log.warn("A stopped run could not be told so", error);
  }
}
