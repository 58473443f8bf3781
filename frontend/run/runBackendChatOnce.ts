import { EventType } from "@ag-ui/core";
import type { ChatRunInput } from "../../shared/api/chat.ts";
import type { ChatAssistantMessage } from "../../shared/conversation.ts";
import { TavoAgUiCustomEventName } from "../../shared/runEvents.ts";
import { unlessAborted } from "../../shared/unlessAborted.ts";
import { releaseAbortController } from "../conversations/chat/abortControllers.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { flushConversationWrites } from "../conversations/storage/conversationStorage.ts";
import type { RunnableModel } from "../settings/providers/providerSelection.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { failureText } from "../shell/toasts/showFailure.ts";
import type { BackendChatOptions } from "./BackendChatOptions.ts";
import { type BegunTurn, beginTurn } from "./beginTurn.ts";
import { turnCompleted, usageReported } from "./pageEvents.ts";
import { RunRefusedError } from "./RunRefusedError.ts";
import { afterNextPaint } from "./request/afterNextPaint.ts";
import { createRunInput, markHistorySent } from "./request/createRunInput.ts";
import { AnswerWriter } from "./stream/AnswerWriter.ts";
import { ConnectionLostError } from "./stream/ConnectionLostError.ts";
import { followRun } from "./stream/followRun.ts";
import { postAgUiRun } from "./stream/postAgUiRun.ts";
import { RunCheckpointKeeper } from "./stream/RunCheckpointKeeper.ts";

const log = createLogger("backend-chat");

/** Runs one turn of a conversation that has no other run, and gives the messages of its answer. */
export async function runBackendChatOnce(
  conversationId: string,
  text: string,
  options: BackendChatOptions,
): Promise<ChatAssistantMessage[]> {
  // Get the signal before anything else, so that the user can stop the run from its first moment on.
  const { signal } = useChatStore.getState().getAbortController(conversationId);
  try {
    const begun = await unlessAborted(signal, beginTurn(conversationId, text, options, signal)).catch(
      (error) => {
        throw refusal(error, signal);
      },
    );
    try {
      options.onRunStarted?.();
    } catch (error) {
      log.warn("onRunStarted callback failed:", error);
    }
    const writer = new AnswerWriter(conversationId, begun.answer, begun.turn.workspacePath);
    const failure = await answerTurn(begun, writer, signal, options.beforeModel).then(
      () => undefined,
      (error) => error,
    );
    const hasAnswer = signal.aborted ? isShown(begun) : writer.answers.length > 0;
    if (options.replaceFrom && !hasAnswer) throw refusal(failure, signal);
    if (!signal.aborted && !options.isAnnouncedByCaller)
      turnCompleted.emit({ conversationId, hasFailed: failure !== undefined });
    if (failure) throw failure;
    if (!signal.aborted) return writer.answers;
    const stoppedAnswer = writer.keepAnswer();
    return stoppedAnswer ? writer.answers : [];
  } finally {
    releaseAbortController(conversationId);
  }
}

/**
 * Whether the conversation still shows the turn. One that was to replace earlier messages is taken out again when it is
 * stopped before it has said or done anything.
 */
function isShown({ turn, answer }: BegunTurn): boolean {
  const { messages = [] } = useChatStore.getState().conversations[turn.conversationId] ?? {};
  return messages.some(({ id }) => id === answer.id);
}

function refusal(error: unknown, signal: AbortSignal): RunRefusedError {
  if (signal.aborted) return new RunRefusedError("stopped", "The run was stopped before it began");
  return new RunRefusedError("not-ready", error instanceof Error ? error.message : String(error), {
    cause: error,
  });
}

/**
 * Has the host run the turn, and writes the answer. If the run fails, throws the error that the answer then shows. If
 * the user stops the run, just returns.
 */
async function answerTurn(
  begun: BegunTurn,
  writer: AnswerWriter,
  signal: AbortSignal,
  beforeModel?: BackendChatOptions["beforeModel"],
): Promise<void> {
  const { conversationId } = begun.turn;
  const checkpoint = new RunCheckpointKeeper(conversationId);
  try {
    await unlessAborted(signal, Promise.resolve(beforeModel?.()));
    const input = await unlessAborted(signal, prepareInput(begun));
    await followRun(
      input,
      await postAgUiRun(input, signal),
      (event) => {
        checkpoint.observe(event);
        writer.apply(event);
        if (event.type === EventType.CUSTOM && event.name === TavoAgUiCustomEventName.USAGE) {
          // Only now is it certain that the host has read the history: a run may fail before its first model call.
          markHistorySent(conversationId);
          usageReported.emit({ conversationId, model: input.forwardedProps.tavo.model, usage: event.value });
        }
      },
      signal,
    );
  } catch (error) {
    if (error instanceof ConnectionLostError && !signal.aborted) await pageStays();
    if (signal.aborted) return;
    writer.fail(error);
    const { failure, isKeyRefused } = writer;
    if (isKeyRefused) void begun.model.then(forgetConnectionTest);
    const isExplained = failure === undefined || failureText(error) === failure;
    throw isExplained ? error : new Error(failure, { cause: error });
  } finally {
    await checkpoint.clear();
  }
}

/**
 * The provider has refused the key. The error sends the user to the settings, which must not go on showing the provider
 * as connected.
 */
function forgetConnectionTest({ provider: { id } }: RunnableModel): void {
  const { providers, updateProvider } = useSettingsStore.getState();
  if (providers.find((provider) => provider.id === id)?.status === "verified")
    updateProvider(id, { status: "unchecked" });
}

/**
 * Waits a second before a lost connection is reported. A reload of the page breaks its connections first: the page is
 * gone within that second, and the answer is not stored as failed.
 */
function pageStays(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 1000));
}

async function prepareInput({ turn, model }: BegunTurn): Promise<ChatRunInput> {
  await afterNextPaint();
  const input = await createRunInput(turn, await model);
  // The host removes turns that are not in its journal from the model's memory, so it must have stored all messages
  // first.
  await flushConversationWrites(turn.conversationId);
  return input;
}
