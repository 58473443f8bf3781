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

/** A tool of the application, as its domain writes it. */
export interface BackendToolSpec<Schema = Record<string, unknown>> {
  /** Lower-case letters, digits and underscores, a letter first. */
  name: string;
  description: string;
  /** All functions below get the same input, checked by this: see `runtime/loop/toolInput.ts`. */
  parameters: Schema;
  /** What a call with this input touches: the permission gate decides by it. */
  reach(input: ValueOf<Schema>): Reach;
  /** Rejects with the reason when the call can't succeed, whoever allows it. Asked before the user is. */
  check?(input: ValueOf<Schema>): Promise<unknown>;
  /** It speaks for the conversation, or needs its page: no delegated run gets it. */
  isForParentOnly?: boolean;
  /**
   * Answers a text, content items, or anything that can be written as JSON. To report a failure it throws, or
   * answers a text that begins with "Error:". What it hands to `keep` lies in the session with the result, for later
   * calls; no model sees it.
   */
  execute(input: ValueOf<Schema>, signal: AbortSignal, keep?: (details: object) => void): Promise<unknown>;
  /** The files that a successful call has written. */
  fileEffects?(input: ValueOf<Schema>, result: unknown): FileEffect[];
  /** Gets every finished call before the model does, and may answer a note to go behind a result. Never fails. */
  afterCall?(input: ValueOf<Schema>, outcome: ToolOutcome): Promise<string | undefined>;
}

/** Has the type checker read the input's type off the schema. */
export const defineBackendTool = <const Schema extends InputSchema>(
  spec: BackendToolSpec<Schema>,
): BackendToolSpec => spec;

export interface ToolOutcome {
  /** The whole result, however long, or the failure as the model reads it. */
  text: string;
  isError: boolean;
}

export type ContentItem = TextPart | ImagePart;

/**
 * What a document says; nothing for any other file. Fails for one without text. With `isForAgent` it also has what only the
 * agent needs, which may go on to change the document: the addresses of cells, the size of slides and what is empty there.
 */
export type DocumentText = (file: string, options?: { isForAgent: boolean }) => Promise<string | undefined>;

/** What the tools of one run have in common. */
export interface BackendToolContext extends Workplace {
  request: BackendChatRequest;
  emit: EmitBackendChatEvent;
  rights: RunRights;
  mailboxes: Mailboxes;
  allowedPeople: Set<string>;
  readMessages(): Promise<readonly ChatMessage[]>;
  textOf: DocumentText;
}

/** Gives a domain's tools for one run; none when they don't fit the run. It may read their code first. */
export type BackendToolProvider = (
  context: BackendToolContext,
) => BackendToolSpec[] | Promise<BackendToolSpec[]>;

export interface BackendToolProviderEntry {
  provider: BackendToolProvider;
  /** Editions of the product leave out whole groups. */
  group: string;
}
