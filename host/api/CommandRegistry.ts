import type { FastifyInstance } from "fastify";
import { type CommandName, invokeCommand } from "../../shared/api/commands.ts";
import { handle } from "./handle.ts";

export type CommandArguments = Record<string, unknown>;
export type CommandHandler = (args: CommandArguments) => unknown;
/** The commands that one domain of the host answers. */
export type Commands = Partial<Record<CommandName, CommandHandler>>;

/** Commands that pages call by name, beside the REST routes. */
export class CommandRegistry {
  readonly #handlers = new Map<string, CommandHandler>();

  add(commands: Commands): void {
    for (const [name, handler] of Object.entries(commands)) this.#handlers.set(name, handler);
  }

  async run(name: unknown, args: CommandArguments): Promise<unknown> {
    const handler = this.#handlers.get(String(name));
    if (handler) return handler(args);
    // An unknown command succeeds as well: callers of commands that no longer exist count on this answer.
    return { ok: true };
  }

  routes(api: FastifyInstance): void {
    handle(api, invokeCommand, ({ cmd, args }) => {
      return this.run(cmd, typeof args === "object" && args !== null ? (args as CommandArguments) : {});
    });
  }
}
