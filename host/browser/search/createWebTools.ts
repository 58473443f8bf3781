import type { SearchExecution, WebSearchRequest } from "../../../shared/webSearch.ts";
import type { BackendToolContext, BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import { createHttpFetchTool, type HttpFetchContext } from "./httpFetchTool.ts";
import { createWebSearchTool } from "./webSearchTool.ts";

/** Where the window shows the conversation, it shows the search too. */
export type SearchWeb = (
  request: WebSearchRequest,
  conversationId: string | undefined,
  signal?: AbortSignal,
) => Promise<SearchExecution>;

export function createWebTools(
  { request }: BackendToolContext,
  { searchWeb, ...context }: HttpFetchContext & { searchWeb: SearchWeb },
): BackendToolSpec[] {
  return [
    createWebSearchTool((search, signal) => searchWeb(search, request.conversationId, signal)),
    createHttpFetchTool(context),
  ];
}
