import type { InputSchema, ValueOf } from "../../../runtime/loop/inputSchema.ts";
import type { Reach } from "../../../runtime/loop/Reach.ts";
import type { ImagePart, TextPart } from "../../../runtime/models/types.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import type { FileEffect } from "../../../shared/run.ts";
import type { RunRights } from "../../../shared/runRights.ts";
import type { Workplace } from "../../files/secretPaths.ts";
import type { EmitBackendChatEvent } from "../contract/BackendChatEvent.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";
import type { Mailboxes } from "../permissions/NewPeople.ts";

/** A tool of the application, as the feature that offers it defines it. */
export interface BackendToolSpec<Schema = Record<string, unknown>> {
  /** Lower-case letters, digits and underscores. It starts with a letter. */
  name: string;
  description: string;
  /**
   * The schema of the input. All functions below get the input after it was checked against this: see
   * `runtime/loop/toolInput.ts`.
   */
  parameters: Schema;
  /** What a call with this input would read, change or send. The permission gate decides by this. */
  reach(input: ValueOf<Schema>): Reach;
  /** Rejects with the reason if the call can't succeed, even with permission. Called before the user is asked. */
  check?(input: ValueOf<Schema>): Promise<unknown>;
  /** True if the tool speaks for the conversation or needs its page. Subagents don't get it. */
  isForParentOnly?: boolean;
  /**
   * Returns a text, content items, or any value that can be written as JSON. It reports a failure by throwing, or by
   * returning a text that begins with "Error:". Details passed to `keep` are stored with the result for later calls,
   * but the model does not see them.
   */
  execute(input: ValueOf<Schema>, signal: AbortSignal, keep?: (details: object) => void): Promise<unknown>;
  /** The files that a successful call has written. */
  fileEffects?(input: ValueOf<Schema>, result: unknown): FileEffect[];
  /** Called after each call, before the model gets the result. Can return a note to add to the result. Never fails. */
  afterCall?(input: ValueOf<Schema>, outcome: ToolOutcome): Promise<string | undefined>;
}

/** Only needed for the types: the input's type is derived from the schema. */
export const defineBackendTool = <const Schema extends InputSchema>(
  spec: BackendToolSpec<Schema>,
): BackendToolSpec => spec;

export interface ToolOutcome {
  /** The full text of the result, even if the model only gets a part of it, or the error message for the model. */
  text: string;
  isError: boolean;
}

export type ContentItem = TextPart | ImagePart;

/**
 * The text of a document; undefined for other files. Fails for a document without text. With `isForAgent`, the text
 * also has what the agent needs to change the document: the addresses of cells, the size of slides and their empty
 * placeholders.
 */
export type DocumentText = (file: string, options?: { isForAgent: boolean }) => Promise<string | undefined>;

/** What all tools of a run can use. */
export interface BackendToolContext extends Workplace {
  request: BackendChatRequest;
  emit: EmitBackendChatEvent;
  rights: RunRights;
  mailboxes: Mailboxes;
  allowedPeople: Set<string>;
  readMessages(): Promise<readonly ChatMessage[]>;
  textOf: DocumentText;
}

/** Returns a feature's tools for one run, or none if they don't suit the run. It can load the tools' code first. */
export type BackendToolProvider = (
  context: BackendToolContext,
) => BackendToolSpec[] | Promise<BackendToolSpec[]>;

export interface BackendToolProviderEntry {
  provider: BackendToolProvider;
  /** The tool's group. An edition of the product can leave out a whole group. */
  group: string;
}
