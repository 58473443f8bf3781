import type { FastifyInstance } from "fastify";
import { type CommandName, invokeCommand } from "../../shared/api/commands.ts";
import { handle } from "./handle.ts";

export type CommandArguments = Record<string, unknown>;
export type CommandHandler = (args: CommandArguments) => unknown;
/** What one domain answers. */
export type Commands = Partial<Record<CommandName, CommandHandler>>;

/** The named calls that a page makes beside the REST routes. */
export class CommandRegistry {
  readonly #handlers = new Map<string, CommandHandler>();

  add(commands: Commands): void {
    for (const [name, handler] of Object.entries(commands)) this.#handlers.set(name, handler);
  }

  async run(name: unknown, args: CommandArguments): Promise<unknown> {
    const handler = this.#handlers.get(String(name));
    if (handler) return handler(args);
    // Callers of older commands count on this answer.
    return { ok: true };
  }

  routes(api: FastifyInstance): void {
    handle(api, invokeCommand, ({ cmd, args }) => {
      return this.run(cmd, typeof args === "object" && args !== null ? (args as CommandArguments) : {});
    });
  }
}
