import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import type { ApiRoute } from "../../shared/api/route.ts";
import { success } from "./envelope.ts";

/** What a request may really contain: any member can be missing or of another type. */
export type Untrusted<Input> = { [Member in keyof Input]?: unknown };

/**
 * Serves a route: the handler gets path, query and body members as one record and returns the answer's data;
 * what it throws becomes the failure's answer.
 */
export function handle<Input, Answer>(
  api: FastifyInstance,
  { method, path, inputIn }: ApiRoute<Input, Answer>,
  handler: (
    input: Untrusted<Input>,
    request: FastifyRequest,
    reply: FastifyReply,
  ) => Answer | Promise<Answer>,
): void {
  api.route({
    method,
    url: path,
    handler: async (request, reply) => {
      const input = inputIn === "query" ? request.query : request.body;
      const answer = await handler(
        { ...(input as object), ...(request.params as object) } as Untrusted<Input>,
        request,
        reply,
      );
      success(reply, answer);
      return reply;
    },
  });
}
