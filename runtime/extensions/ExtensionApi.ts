import type { Tool } from "../loop/Tool.ts";
import type { JudgedCall } from "../loop/ToolRunner.ts";
import type { Message, Model } from "../models/types.ts";
import type { EventBus } from "./EventBus.ts";

/** An extension file exports one of these as its default. It runs once for every session. */
export type Extension = (api: ExtensionApi) => void | Promise<void>;

/** An extension given in memory. */
export interface ExtensionFactory {
  name: string;
  /** Not for lists of extensions that users see. */
  hidden?: boolean;
  factory: Extension;
}

export interface ExtensionApi {
  readonly session: SessionView;
  readonly events: EventBus;
  /** Hooks of one name run one after another, in the order of their registration. */
  on<Name extends keyof ExtensionHooks>(name: Name, hook: ExtensionHooks[Name]): void;
  registerTool(tool: Tool): void;
  /** Runs when a prompt reads "/name …", in place of the model. */
  registerCommand(name: string, run: (args: string) => void | Promise<void>): void;
}

/** What extensions may see of the session that they serve. */
export interface SessionView {
  readonly cwd: string;
  /** Absent for a session in memory. */
  readonly file: string | undefined;
  readonly model: Model;
  /** The whole session, also what the model gets only as a summary. */
  readonly messages: readonly Message[];
  /** The messages that the model still has in full, not only as a summary. */
  readonly remembered: readonly Message[];
  /** One question to the session's model, beside the conversation. It still works when the session has ended. */
  ask(instructions: string, text: string, signal: AbortSignal): Promise<{ text: string }>;
}

interface ToolCallVerdict {
  block: true;
  /** The model reads it. */
  reason: string;
}

// biome-ignore lint/suspicious/noConfusingVoidType: a hook that has nothing to say may return nothing.
type Maybe<Value> = Value | undefined | void;

export interface ExtensionHooks {
  /** All extensions are there. A failure fails the session's creation. */
  session_start(): void | Promise<void>;
  session_shutdown(): void | Promise<void>;
  /** May add text to the turn's system prompt. */
  turn_start(): Maybe<string> | Promise<Maybe<string>>;
  /** Judges every call before it runs, on a copy; a failure forbids the call. */
  tool_call(call: JudgedCall): Maybe<ToolCallVerdict> | Promise<Maybe<ToolCallVerdict>>;
  /** May add a note to the result of a call, whatever has become of it. */
  tool_result(): Maybe<string> | Promise<Maybe<string>>;
  /** The model will get these messages only as a summary. The signal is the turn's. */
  before_compaction(event: { messages: readonly Message[]; signal: AbortSignal }): void | Promise<void>;
  /** The turn does not wait for it. */
  turn_end(): void | Promise<void>;
}
