import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";

type ChannelHandler = (...args: never[]) => unknown;

interface PageContext {
  session: DevToolsSession;
  id: number;
}

/**
 * A page of the program that can call the host: in a window, or in a child frame. Which page a call comes from is
 * decided by the browser's script context, not by anything in the message, which a page could fake.
 */
export abstract class BridgedPage {
  readonly #handlers = new Map<string, ChannelHandler>();
  #refusal: ((channel: string) => string | undefined) | undefined;
  #context: PageContext | undefined;

  /** Sets the function that answers the page's calls on a channel. Calls before that fail. */
  handle(channel: string, handler: ChannelHandler): void {
    this.#handlers.set(channel, handler);
  }

  /** Sets the error message for calls on a channel that has no handler here. */
  refuseOthersWith(refusal: (channel: string) => string | undefined): void {
    this.#refusal = refusal;
  }

  /** Sends a message to the page. Without a page, the message is dropped. */
  send(channel: string, payload: unknown): void {
    if (this.#context) deliver(this.#context, { channel, payload });
  }

  /** Runs a script in the page and waits for its promise. Returns undefined if there is no page. */
  async evaluate<Value>(expression: string): Promise<Value | undefined> {
    if (!this.#context) return undefined;
    const { result } = await this.#context.session.send<{ result: { value?: Value } }>("Runtime.evaluate", {
      expression,
      contextId: this.#context.id,
      awaitPromise: true,
      returnByValue: true,
    });
    return result.value;
  }

  protected get hasPage(): boolean {
    return this.#context !== undefined;
  }

  /** Lets whichever document of this origin the frame shows talk to the host, until the returned function is called. */
  protected follow(session: DevToolsSession, frameId: string, origin: string): () => void {
    const forget = () => {
      if (this.#context?.session === session) this.#context = undefined;
    };
    const stops = [
      session.on<Protocol.Runtime.ExecutionContextCreatedEvent>(
        "Runtime.executionContextCreated",
        ({ context }) => {
          if (!context.auxData.isDefault || context.auxData.frameId !== frameId) return;
          this.#context = context.origin === origin ? { session, id: context.id } : undefined;
        },
      ),
      session.on("Runtime.executionContextsCleared", forget),
      session.on<Protocol.Runtime.BindingCalledEvent>("Runtime.bindingCalled", (call) => {
        if (call.name !== "tavoDesktopCall" || call.executionContextId !== this.#context?.id) return;
        void this.#answer(this.#context, JSON.parse(call.payload));
      }),
      forget,
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  async #answer(
    context: PageContext,
    { id, channel, args }: { id?: number; channel: string; args: unknown[] },
  ): Promise<void> {
    let answer: object;
    try {
      answer = { value: await this.#call(context, channel, args) };
    } catch (error) {
      answer = { error: error instanceof Error ? error.message : String(error) };
    }
    // The page may have been reloaded meanwhile. The new one numbers its calls from the start again, and would take
    // this for the answer to one of them.
    if (id !== undefined && context === this.#context) deliver(context, { id, ...answer });
  }

  #call(context: PageContext, channel: string, args: unknown[]): unknown {
    if (channel === "desktop:file-path") return filePath(context, Number(args[0]));
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(this.#refusal?.(channel) ?? `No handler for "${channel}"`);
    return handler(...(args as never[]));
  }
}

function deliver({ session, id }: PageContext, message: object): void {
  // The message is written into the script. Passed as a function's argument, it would take the page three times as
  // long, which is noticeable with the pictures of a web view.
  session.post("Runtime.evaluate", {
    expression: `globalThis.tavoDesktopReceive?.(${JSON.stringify(message)})`,
    contextId: id,
  });
}

async function filePath({ session, id }: PageContext, key: number): Promise<string> {
  const { result } = await session.send<{ result: { objectId?: string } }>("Runtime.evaluate", {
    expression: `tavoDesktopFile(${key})`,
    contextId: id,
  });
  if (!result.objectId) return "";
  const { path } = await session.send<{ path: string }>("DOM.getFileInfo", { objectId: result.objectId });
  return path;
}

/**
 * Wraps a page's bridge script so that it runs once, and only in a page of the program. The first document may get the
 * script twice: when it opens, perhaps before the function `tavoDesktopCall` exists, and again by `runImmediately`.
 */
export function onceInOwnPage(script: string, origin: string, place: "top" | "frame"): string {
  const own = `window ${place === "top" ? "===" : "!=="} window.top && location.origin === ${JSON.stringify(origin)}`;
  return `if (${own} && window.tavoDesktopCall && !window.tavoDesktopReceive) {\n${script}\n}`;
}
