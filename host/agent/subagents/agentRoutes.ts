import type { FastifyInstance } from "fastify";
import { syncAgents } from "../../../shared/api/subagents.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { ApiFailure } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";

export function agentRoutes(agentsFolder: string) {
  return (api: FastifyInstance): void => {
    handle(api, syncAgents, async ({ agents }) => {
      if (!Array.isArray(agents)) throw new ApiFailure("INVALID_PARAMS", "agents must be a list");
      const { syncRemoteAgents } = await import("./syncRemoteAgents.ts");
      await syncRemoteAgents(agentsFolder, agents.filter(isRecord));
      return { ok: true as const };
    });
  };
}
