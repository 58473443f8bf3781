/** What the model does next. A text is a piece of the answer; a promise holds the stream until it settles. */
export type Step =
  | string
  | Promise<unknown>
  | { thinking: string }
  | { toolCall: string; id?: string; arguments: object | Pieces }
  /** The vendor breaks the answer off with a message of its own. */
  | { failure: string };

/** The JSON text of a tool call's arguments as it arrives. */
type Pieces = (string | Promise<unknown>)[];

export interface Answer {
  steps: Step[];
  /**
   * "unfinished" closes the stream in order but without a finish reason, "cut" drops the connection. Without
   * an end the model stops by itself.
   */
  end?: "length" | "unfinished" | "cut";
  usage?: TokenCounts;
  /** Sends the stream in pieces of this many bytes, through the middle of characters. */
  bytesAtATime?: number;
}

/** An answer that is no stream. Without a body the vendor's own form of an error. */
export interface Failure {
  status: number;
  message?: string;
  headers?: Record<string, string>;
  body?: string;
}

export interface TokenCounts {
  /** Without the cached tokens. */
  input: number;
  output: number;
  cacheRead?: number;
  cacheWrite?: number;
}

export type Script = Step[] | Answer | Failure;

/** Raised where a vendor answers with status 400. */
export class Refusal extends Error {}

export type Json = Record<string, unknown>;

/** Writes one answer in the words of one wire format. */
export interface Speaker {
  text(piece: string): void;
  thinking(piece: string): void;
  toolCall(id: string, name: string): void;
  toolArguments(piece: string): void;
  failure(message: string): void;
  finish(reason: "stop" | "length", usage: TokenCounts): void;
}

export interface WireFormat {
  api: "openai-completions" | "openai-responses" | "anthropic-messages";
  /** The end of the request's path. */
  path: string;
  /** Throws a `Refusal`. */
  check(body: Json, path: string, headers: Json): void;
  errorBody(status: number, message: string): Json;
  speak(body: Json, send: (data: Json | "[DONE]") => void): Speaker;
}

export function refuseUnknown(record: Json, known: ReadonlySet<string>, where: string): void {
  for (const name of Object.keys(record)) {
    if (!known.has(name)) throw new Refusal(`Unknown parameter: '${where}${name}'`);
  }
}

export function names(text: string): ReadonlySet<string> {
  return new Set(text.split(/\s+/));
}

export function listOf(value: unknown, where: string): Json[] {
  if (!Array.isArray(value) || value.length === 0) throw new Refusal(`'${where}' must be a filled list`);
  return value as Json[];
}

export function checkToolName(name: unknown): void {
  if (!/^[\w-]{1,64}$/.test(String(name))) throw new Refusal(`Invalid tool name: '${name}'`);
}

/** Each call must have exactly one result, and each result a call. */
export function checkResults(calls: unknown[], results: unknown[]): void {
  if (new Set(calls).size !== calls.length) throw new Refusal("Tool call ids must be unique");
  for (const id of calls) {
    const count = results.filter((result) => result === id).length;
    if (count !== 1) throw new Refusal(`Tool call '${id}' has ${count} results in place of one`);
  }
  for (const id of results) {
    if (!calls.includes(id)) throw new Refusal(`Tool result '${id}' has no tool call`);
  }
}
