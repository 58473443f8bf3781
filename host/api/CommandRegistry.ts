import type { FastifyInstance } from "fastify";
import { invokeCommand } from "../../shared/api/commands.ts";
import { unavailable } from "./ApiFailure.ts";
import { handle } from "./handle.ts";

export type CommandArguments = Record<string, unknown>;
export type CommandHandler = (args: CommandArguments) => unknown;

/**
 * Commands that pages rely on and that a later feature brings. They must not fall into the default answer,
 * which looks like success.
 */
const expectedLater = ["get_trigger_port"];

/** The named calls that a page makes beside the REST routes. */
export class CommandRegistry {
  readonly #handlers = new Map<string, CommandHandler>();

  add(commands: Record<string, CommandHandler>): void {
    for (const [name, handler] of Object.entries(commands)) this.#handlers.set(name, handler);
  }

  async run(name: unknown, args: CommandArguments): Promise<unknown> {
    const handler = this.#handlers.get(String(name));
    if (handler) return handler(args);
    if (expectedLater.includes(String(name))) throw unavailable(`Command "${name}"`);
    // Callers of older commands count on this answer.
    return { ok: true };
  }

  routes(api: FastifyInstance): void {
    handle(api, invokeCommand, ({ cmd, args }) => {
      return this.run(cmd, typeof args === "object" && args !== null ? (args as CommandArguments) : {});
    });
  }
}
