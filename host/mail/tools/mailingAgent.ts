import type { BackendToolContext } from "../../agent/tools/BackendToolSpec.ts";
import type { MailingAgent } from "../outbox/Outbox.ts";

export function mailingAgent({ request, mailConsent }: BackendToolContext, again = false): MailingAgent {
  const { conversationId, loopId, permissionMode } = request;
  const isAutomatic = permissionMode === "autonomous" || !mailConsent?.canAsk;
  return { conversationId, loopId, isAutomatic, again };
}
