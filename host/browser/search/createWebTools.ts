import type { SearchExecution, WebSearchRequest } from "../../../shared/webSearch.ts";
import type { BackendToolContext, BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import { publicFetch } from "../../network/publicFetch.ts";
import { createHttpFetchTool, type HttpFetchContext } from "./httpFetchTool.ts";
import { createWebSearchTool } from "./webSearchTool.ts";

/** Where the window shows the conversation, it shows the search too. */
export type SearchWeb = (
  request: WebSearchRequest,
  conversationId: string | undefined,
  signal?: AbortSignal,
) => Promise<SearchExecution>;

export function createWebTools(
  { request, rights }: BackendToolContext,
  { searchWeb, ...context }: HttpFetchContext & { searchWeb: SearchWeb },
): BackendToolSpec[] {
  return [
    createWebSearchTool((search, signal) => searchWeb(search, request.conversationId, signal)),
    // Strangers get public pages only, none of this computer or its network.
    createHttpFetchTool(rights.hearsMemory ? context : { ...context, fetch: publicFetch() }),
  ];
}
