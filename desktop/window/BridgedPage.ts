import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "../browser/DevToolsConnection.ts";

type ChannelHandler = (...args: never[]) => unknown;

interface PageContext {
  session: DevToolsSession;
  id: number;
}

/**
 * A page of ours with its own channels: a window's, or a child frame's. The script context that a call comes
 * from decides whose handlers answer it; nothing in the message does.
 */
export abstract class BridgedPage {
  readonly #handlers = new Map<string, ChannelHandler>();
  #refusal: ((channel: string) => string | undefined) | undefined;
  #context: PageContext | undefined;

  /** Answers the page's calls on a channel; those that come earlier fail. */
  handle(channel: string, handler: ChannelHandler): void {
    this.#handlers.set(channel, handler);
  }

  /** Words the failure of a call on a channel for which this page has no handler. */
  refuseOthersWith(refusal: (channel: string) => string | undefined): void {
    this.#refusal = refusal;
  }

  /** Sends a message to the page; nothing happens while there is none. */
  send(channel: string, payload: unknown): void {
    if (this.#context) deliver(this.#context, { channel, payload });
  }

  /** Runs a script in the page and waits for its promise; nothing while there is no page. */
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

  /** Takes each document of the origin in that frame for the page, until the returned function is called. */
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
    // A page that was loaded anew counts its calls anew.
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
  // A function's argument would cost the page three times as much, which tells with the pictures of a web view.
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

/** A first document may get the script twice: as it opens, perhaps without the binding, and with the command. */
export function onceInOwnPage(script: string, origin: string, place: "top" | "frame"): string {
  const own = `window ${place === "top" ? "===" : "!=="} window.top && location.origin === ${JSON.stringify(origin)}`;
  return `if (${own} && window.tavoDesktopCall && !window.tavoDesktopReceive) {\n${script}\n}`;
}
