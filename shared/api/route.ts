import type { FailureValues } from "../failures/Failure.ts";

/** Every route of the local API lies below this path. */
export const API_PREFIX = "/api/v1";

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

/**
 * One route of the local API, known to host and pages alike. `Input` is one flat record: members named in
 * the path (":conversationId") fill the path, the others travel in the query or in the JSON body.
 */
export interface ApiRoute<Input, Answer> {
  readonly method: Method;
  /** The path behind `API_PREFIX`. */
  readonly path: string;
  readonly inputIn: "query" | "body";
  /** Never set: it only carries the two types. */
  readonly types?: [Input, Answer];
}

/** A route whose input beside the path's own members travels in the query (GET) or the JSON body (others). */
export function route<Input, Answer>(
  method: Method,
  path: string,
  inputIn: "query" | "body" = method === "GET" ? "query" : "body",
): ApiRoute<Input, Answer> {
  return { method, path, inputIn };
}

export type AnswerOf<Route> = Route extends ApiRoute<unknown, infer Answer> ? Answer : never;

/** The JSON body of every answer. Clients decide by `success` alone, whatever the HTTP status. */
export type ApiEnvelope<Data> = { success: true; data: Data } | { success: false; error: ApiRefusal };

export interface ApiRefusal {
  /** Each route defines its own error codes. */
  code: string;
  message: string;
  details?: unknown;
  /**
   * The code of the `Failure` that occurred. With it the page finds the text in the user's language, and fills in
   * `values`.
   */
  key?: string | undefined;
  values?: FailureValues | undefined;
}

/** The input of a route that takes none. `Done` is the answer of a route that has nothing to tell but its success. */
export type Nothing = Record<never, never>;
export interface Done {
  ok: true;
}
