import { randomUUID } from "node:crypto";
import { reportOf } from "../../../shared/failures/Failure.ts";
import { normalizeFileEffects } from "../../../shared/fileEffects.ts";
import type { FileEffect } from "../../../shared/run.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import type { ConversationTodoService } from "../../conversations/todos/ConversationTodoService.ts";
import type { TodoRefreshReminderPolicy } from "../../conversations/todos/TodoRefreshReminderPolicy.ts";
import { log } from "../../log.ts";
import { beginsNow } from "../../standstills.ts";
import { identityOf } from "../contract/BackendChatEvent.ts";
import { BackendToolResultAdapter, resultText, withNote } from "./BackendToolResultAdapter.ts";
import type { BackendToolContext, BackendToolSpec, ContentItem } from "./BackendToolSpec.ts";
import { normalizeRuntimeToolOutput } from "./normalizeRuntimeToolOutput.ts";
import type { ToolResultArtifactRepository } from "./ToolResultArtifactRepository.ts";
import { unsentMailCard } from "./unsentMailCard.ts";

export interface BackendToolServices {
  artifacts: ToolResultArtifactRepository;
  todos: Pick<ConversationTodoService, "get">;
  todoReminders: TodoRefreshReminderPolicy;
}

/** A failure whose message is shown in the chat and read by the model as it is. */
class ReportedToolFailure extends Error {}

type ToolInput = Record<string, unknown>;

export interface ToolCall {
  toolCallId: string;
  signal: AbortSignal;
  keep(details: object): void;
}

/** Runs the calls of one tool, and reports them to the run's client. */
export class BackendToolExecutionLifecycle {
  /**
   * No field holds anything of a single call, so overlapping calls can't mix up their ids or
   * inputs.
   */
  readonly #context: BackendToolContext;
  readonly #spec: BackendToolSpec;
  readonly #services: BackendToolServices;
  /**
   * Uses the default limits: 8,000 characters for the chat and 50,000 for the model's text.
   */
  readonly #results = new BackendToolResultAdapter();

  constructor(context: BackendToolContext, spec: BackendToolSpec, services: BackendToolServices) {
    this.#context = context;
    this.#spec = spec;
    this.#services = services;
  }

  /** Returns the result in the form for the model. */
  async execute(input: ToolInput, { toolCallId, signal, keep }: ToolCall): Promise<string | ContentItem[]> {
    const { emit, request } = this.#context;
    const { name } = this.#spec;
    // An empty id is replaced too. Both events and the stored file's name use this one, so it must
    // be settled first.
    const callId = toolCallId || `call-${randomUUID()}`;
    const call = { ...identityOf(request), callId, name };
    emit({ ...call, type: "tool_start", input, startedAt: Date.now() });
    beginsNow(`the tool ${name}`);
    try {
      const result = await this.#spec.execute(input, signal, keep);
      // Must come before the adapting, which adds the file's path to both forms.
      const artifact = await this.#services.artifacts.persist(request.conversationId, callId, result);
      const { modelOutput, displayText } = this.#results.adapt(result, artifact);
      // Throwing sends a returned failure the same way as a thrown one, before afterCall is told
      // of a success.
      if (/^\s*error:/i.test(displayText)) throw new ReportedToolFailure(displayText);
      const note = await this.#spec.afterCall?.(input, { text: resultText(result), isError: false });
      const output = await this.#withTodoReminder(note ? withNote(modelOutput, note) : modelOutput);
      const fileEffects = this.#fileEffects(input, result);
      // The pictures are written to disk before the event below names their files.
      const pictures = this.#services.artifacts.keepPictures(
        request.conversationId,
        normalizeRuntimeToolOutput(result),
      );
      emit({
        ...call,
        type: "tool_end",
        result: displayText,
        isError: false,
        ...(fileEffects.length > 0 && { fileEffects }),
        ...(pictures.length > 0 && { pictures }),
        endedAt: Date.now(),
      });
      return output;
    } catch (error) {
      // The tool gets the failure's full text; only the text for the chat is shortened afterwards.
      await this.#spec.afterCall?.(input, { text: failureText(error), isError: true });
      const text = this.#results.forDisplay(failureText(error));
      // If the call was stopped, nobody knows whether the mail has left, so don't say that it was not sent.
      const noticeCard = signal.aborted
        ? undefined
        : unsentMailCard(callId, this.#spec.reach(input), reportOf(error));
      emit({ ...call, type: "tool_end", result: text, isError: true, noticeCard, endedAt: Date.now() });
      // A failure returned as text goes on unchanged. Others are wrapped, so that the model reads
      // the same text as the chat, and the cause is kept.
      throw error instanceof ReportedToolFailure ? error : new ReportedToolFailure(text, { cause: error });
    }
  }

  async #withTodoReminder(output: string | ContentItem[]): Promise<string | ContentItem[]> {
    const { todos, todoReminders } = this.#services;
    const { conversationId } = this.#context.request;
    try {
      const reminder = todoReminders.noteToolCompletion(
        conversationId,
        await todos.get(conversationId),
        false,
      );
      return reminder ? withNote(output, reminder) : output;
    } catch {
      return output;
    }
  }

  #fileEffects(input: ToolInput, result: unknown): FileEffect[] {
    try {
      return normalizeFileEffects(this.#spec.fileEffects?.(input, result));
    } catch (error) {
      // A tool that can't name its files still counts as successful; the end event then has no
      // file effects.
      log("file-effects", `${this.#spec.name} failed to declare effects:`, error);
      return [];
    }
  }
}

/** The text of a failure begins with "Error:", unless the message already begins with that or with a warning sign. */
function failureText(error: unknown): string {
  const message = messageOf(error);
  // For example, "Timeout" becomes "Error: Timeout", while "error: no access" stays as it is.
  return /^(\s*error:|\u26a0\ufe0f)/i.test(message) ? message : `Error: ${message}`;
}
