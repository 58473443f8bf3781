import type { FastifyInstance } from "fastify";
import { readSessionUsage, readUsageHistory } from "../../../shared/api/conversations.ts";
import { handle } from "../../api/handle.ts";
import type { RuntimeSessionUsageService } from "./RuntimeSessionUsageService.ts";
import type { RuntimeUsageHistoryService } from "./RuntimeUsageHistoryService.ts";

export function usageRoutes(sessions: RuntimeSessionUsageService, history: RuntimeUsageHistoryService) {
  return (api: FastifyInstance): void => {
    handle(api, readSessionUsage, ({ conversationId }) => sessions.getOrLoad(conversationId as string));
    handle(api, readUsageHistory, () => history.listDailyRecords());
  };
}
