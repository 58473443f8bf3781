import type { Tool } from "../loop/Tool.ts";
import type { JudgedCall } from "../loop/ToolRunner.ts";
import type { Message, Model } from "../models/types.ts";
import type { EventBus } from "./EventBus.ts";

/** An extension file exports such a function as its default. It is called once for every session. */
export type Extension = (api: ExtensionApi) => void | Promise<void>;

/** An extension that is passed in as a function, not loaded from a file. */
export interface ExtensionFactory {
  name: string;
  /** Marks an internal extension, which lists for users should leave out. */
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
  /** Absent if the session is only kept in memory. */
  readonly file: string | undefined;
  readonly model: Model;
  /** The whole session, also what the model gets only as a summary. */
  readonly messages: readonly Message[];
  /** The messages that the model still has in full, not only as a summary. */
  readonly remembered: readonly Message[];
  /** Asks the session's model a question outside of the conversation. Works even after the session has ended. */
  ask(instructions: string, text: string, signal: AbortSignal): Promise<{ text: string }>;
}

interface ToolCallVerdict {
  block: true;
  /** The model gets this text as the result of the blocked call. */
  reason: string;
}

// biome-ignore lint/suspicious/noConfusingVoidType: a hook that has nothing to say may return nothing.
type Maybe<Value> = Value | undefined | void;

export interface ExtensionHooks {
  /** Runs when all extensions are loaded. If it throws, no session is created. */
  session_start(): void | Promise<void>;
  session_shutdown(): void | Promise<void>;
  /** May add text to the turn's system prompt. */
  turn_start(): Maybe<string> | Promise<Maybe<string>>;
  /** Judges every tool call before it runs, and gets a copy of it. If the hook throws, the call does not run. */
  tool_call(call: JudgedCall): Maybe<ToolCallVerdict> | Promise<Maybe<ToolCallVerdict>>;
  /**
   * Runs after every tool call, also after a failed or blocked one. The text that it returns is added to the result.
   */
  tool_result(): Maybe<string> | Promise<Maybe<string>>;
  /** Runs before these messages are replaced by a summary for the model. The signal aborts when the turn is stopped. */
  before_compaction(event: { messages: readonly Message[]; signal: AbortSignal }): void | Promise<void>;
  /** Runs when a turn has ended. Nothing waits for this hook. */
  turn_end(): void | Promise<void>;
}
