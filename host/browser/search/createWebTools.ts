import type { SearchExecution, WebSearchRequest } from "../../../shared/webSearch.ts";
import type { BackendToolContext, BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import { publicFetch } from "../../network/publicFetch.ts";
import { createHttpFetchTool, type HttpFetchContext } from "./httpFetchTool.ts";
import { createWebSearchTool } from "./webSearchTool.ts";

/** Searches the web. If the window shows this conversation, the user can watch the search there. */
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
    // Runs of strangers may read public pages only, nothing on this computer or in its network.
    createHttpFetchTool(rights.hearsMemory ? context : { ...context, fetch: publicFetch() }),
  ];
}
