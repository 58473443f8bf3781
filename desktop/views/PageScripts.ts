/*
 * Evaluates expressions and calls functions in a page through its DevTools session, and returns
 * their values or throws their errors. `call` keeps the object id of each function it has sent, so
 * later calls needn't send the source again. Both ways end in `#run`, which applies the time limit
 * and unwraps the answer.
 */
import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";
import { withinLimit } from "../system/withinLimit.ts";

const LIMIT_MS = 60_000;
/** Its document had gone before it was called. */
const NOT_RUN = /^Runtime\.callFunctionOn: (Cannot find context|Could not find object)/;

const BY_HAND = { userGesture: true, awaitPromise: true, returnByValue: true };

/** Runs scripts in the top frame of a page, as if by the user's hand. */
export class PageScripts {
  readonly #session: DevToolsSession;
  /** The numbers of the functions that a document has read, by their sources. */
  readonly #functions = new Map<string, string | undefined>();

  constructor(session: DevToolsSession) {
    this.#session = session;
  }

  async evaluate<Value>(expression: string, limitMs = LIMIT_MS): Promise<Value> {
    return (await this.#run("Runtime.evaluate", { expression, ...BY_HAND }, limitMs)).value;
  }

  async call<Value>(source: string, args: unknown[]): Promise<Value> {
    while (true) {
      const objectId = this.#functions.get(source) ?? (await this.#read(source));
      this.#functions.set(source, objectId);
      // `objectId` makes the page's function the `this` of this wrapper.
      const functionDeclaration = "function (...args) { return this(...args); }";
      const call = { objectId, functionDeclaration, arguments: args.map((value) => ({ value })), ...BY_HAND };
      try {
        return (await this.#run("Runtime.callFunctionOn", call)).value;
      } catch (error) {
        // Only a function that never began is tried again, so its side effects can't happen twice.
        // The next round reads the source into the new document.
        if (!(error instanceof Error && NOT_RUN.test(error.message))) throw error;
        this.#functions.delete(source);
      }
    }
  }

  async #read(source: string): Promise<string | undefined> {
    // Without `returnByValue`, the answer holds a handle to the function. The parentheses turn a
    // `function` declaration into an expression.
    return (await this.#run("Runtime.evaluate", { expression: `(${source})` })).objectId;
  }

  async #run(method: string, script: object, limitMs = LIMIT_MS): Promise<Protocol.Runtime.RemoteObject> {
    const running = this.#session.send<Protocol.Runtime.EvaluateResponse>(method, { ...script });
    const { result, exceptionDetails } = await withinLimit(running, limitMs, "The page does not answer");
    if (!exceptionDetails) return result;
    const { exception, text } = exceptionDetails;
    const thrown = String(exception?.description ?? exception?.value ?? text);
    // "Error: No row\n    at f" becomes "No row", but "TypeError: " stays.
    throw new Error(thrown.replace(/^Error: /, "").replace(/\n {4}at .*/s, ""));
  }
}
