import type { FastifyInstance } from "fastify";
import * as fixed from "../../shared/api/fixedAnswers.ts";
import { handle } from "../api/handle.ts";

const done = () => ({ ok: true }) as const;

export function fixedAnswerRoutes(api: FastifyInstance): void {
  handle(api, fixed.listImChannels, () => []);
  handle(api, fixed.addImChannel, () => ({ id: `ch-${Date.now()}` }));
  handle(api, fixed.removeImChannel, done);
  handle(api, fixed.sendImMessage, done);
  handle(api, fixed.activateApp, done);
}
