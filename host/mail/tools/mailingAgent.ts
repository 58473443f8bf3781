import type { BackendToolContext } from "../../agent/tools/BackendToolSpec.ts";
import type { MailingAgent } from "../outbox/MailingAgent.ts";

export function mailingAgent({ request, rights }: BackendToolContext): MailingAgent {
  return { conversationId: request.conversationId, isAutomatic: rights.word !== "asked" };
}
