import type { BackendToolContext } from "./BackendToolSpec.ts";

/**
 * The only tools for runs of strangers, such as customers in a chat channel. All other tools are for the user's own
 * runs, whichever feature adds them. Here, the file tools can only open the run's working folder and the files that the
 * user has provided for strangers.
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
  // In a stranger's run, these two can reach nobody but the user himself.
  "send_channel_message",
  "system_notify",
];

/** The names of the tools to which a run is limited. Undefined for the user's own runs, which can use all tools. */
export function toolsAllowed({
  rights,
  request,
}: Pick<BackendToolContext, "rights" | "request">): readonly string[] | undefined {
  if (rights.hearsMemory) return undefined;
  // `present` hands over files. A visitor sees them on the digital human's screen, but chat messages can't contain
  // files.
  return request.chatPlatform ? TOOLS_FOR_STRANGERS : [...TOOLS_FOR_STRANGERS, "present"];
}
