import type { BackendToolContext } from "../../agent/tools/BackendToolSpec.ts";
import type { MailingAgent } from "../outbox/Outbox.ts";

export function mailingAgent({ request, rights }: BackendToolContext, again = false): MailingAgent {
  const { conversationId, loopId } = request;
  const isAutomatic = rights.word !== "asked";
  return { conversationId, loopId, isAutomatic, again };
}
