import { pathToFileURL } from "node:url";
import type { Tool } from "../loop/Tool.ts";
import type { JudgedCall } from "../loop/ToolRunner.ts";
import { EventBus } from "./EventBus.ts";
import type { Extension, ExtensionFactory, ExtensionHooks, SessionView } from "./ExtensionApi.ts";

type Hook<Name extends keyof ExtensionHooks> = ExtensionHooks[Name];

/** Runs the extensions of one session. */
export class ExtensionHost {
  readonly events = new EventBus();
  readonly tools = new Map<string, Tool>();
  readonly #commands = new Map<string, (args: string) => void | Promise<void>>();
  readonly #hooks = new Map<keyof ExtensionHooks, Hook<keyof ExtensionHooks>[]>();

  /** Loads the files before the factories, so that the files' event listeners exist when a factory emits an event. */
  async load(
    session: SessionView,
    files: readonly string[],
    factories: readonly ExtensionFactory[],
  ): Promise<void> {
    const extensions: Extension[] = [];
    for (const file of files) extensions.push(await importExtension(file));
    extensions.push(...factories.map(({ factory }) => factory));
    for (const extension of extensions) {
      await extension({
        session,
        events: this.events,
        on: (name, hook) => this.#hooks.set(name, [...this.#hooksFor(name), hook]),
        registerTool: (tool) => this.tools.set(tool.name, tool),
        registerCommand: (name, run) => this.#commands.set(name, run),
      });
    }
  }

  async start(): Promise<void> {
    for (const hook of this.#hooksFor("session_start")) await hook();
  }

  /** A hook that throws is only logged, so that the others still run. */
  async shutDown(): Promise<void> {
    for (const hook of this.#hooksFor("session_shutdown")) await this.#attempt("session_shutdown", hook);
  }

  /** What extensions add to the turn's system prompt, or to the result of a call. */
  async textsFor(name: "turn_start" | "tool_result"): Promise<string[]> {
    const texts: string[] = [];
    for (const hook of this.#hooksFor(name)) {
      const text = await this.#attempt(name, hook);
      if (text) texts.push(text);
    }
    return texts;
  }

  async endTurn(): Promise<void> {
    for (const hook of this.#hooksFor("turn_end")) await this.#attempt("turn_end", hook);
  }

  async beforeCompaction(event: Parameters<ExtensionHooks["before_compaction"]>[0]): Promise<void> {
    for (const hook of this.#hooksFor("before_compaction")) {
      await this.#attempt("before_compaction", () => hook(event));
    }
  }

  /** Gives the reason why a tool call must not run, or undefined if it may. */
  async judge({ check, lookAt, ...call }: JudgedCall): Promise<string | undefined> {
    for (const hook of this.#hooksFor("tool_call")) {
      // Each hook gets a copy of the call, so that no hook can change what the next one judges or what finally runs.
      const verdict = await hook({ ...structuredClone(call), lookAt, check });
      if (verdict?.block) return verdict.reason;
    }
    return undefined;
  }

  hasCommand(name: string): boolean {
    return this.#commands.has(name);
  }

  async runCommand(name: string, args: string): Promise<void> {
    await this.#commands.get(name)?.(args);
  }

  #hooksFor<Name extends keyof ExtensionHooks>(name: Name): Hook<Name>[] {
    return (this.#hooks.get(name) ?? []) as Hook<Name>[];
  }

  async #attempt<Value>(name: string, hook: () => Value | Promise<Value>): Promise<Value | undefined> {
    try {
      return await hook();
    } catch (error) {
      console.warn(`[extensions] The hook ${name} failed:`, error);
      return undefined;
    }
  }
}

/** Caches the extension files. Every turn loads the same few, and even a repeated `import()` takes time. */
const imported = new Map<string, Extension>();

async function importExtension(file: string): Promise<Extension> {
  const known = imported.get(file);
  if (known) return known;
  const { default: extension } = (await import(pathToFileURL(file).href)) as { default?: Extension };
  if (typeof extension !== "function") throw new Error(`${file} exports no extension as its default`);
  imported.set(file, extension);
  return extension;
}
