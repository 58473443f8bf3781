import type { BackendToolContext } from "./BackendToolSpec.ts";

/**
 * All that the runs of strangers can do: customers in a chat channel, and visitors. Any other tool, whoever brings it, is
 * the user's alone. The file tools open nothing but their working folder and what the user has laid out for them.
 */
const TOOLS_FOR_STRANGERS = [
  "knowledge_search",
  "knowledge_get",
  "wiki_query",
  "wiki_read",
  "read",
  "read_image",
  "ls",
  "find",
  "grep",
  "web_search",
  "http_fetch",
  // These reach the user himself.
  "send_channel_message",
  "system_notify",
];

/** The names of the tools to which a run is limited; nothing for the user's own, which has them all. */
export function toolsAllowed({
  rights,
  request,
}: Pick<BackendToolContext, "rights" | "request">): readonly string[] | undefined {
  if (rights.hearsMemory) return undefined;
  // A screen shows files. Chat messages carry none.
  return request.chatPlatform ? TOOLS_FOR_STRANGERS : [...TOOLS_FOR_STRANGERS, "present"];
}
