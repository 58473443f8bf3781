/*
 * Adds a route that answers with the same fixed object each time.
 */
import type { FastifyInstance } from "fastify";
import { health } from "../../shared/api/health.ts";
import { handle } from "./handle.ts";

export function healthRoutes(api: FastifyInstance): void {
  handle(api, health, () => ({ ok: true }));
}
