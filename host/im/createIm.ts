import { openWebhookReceiver, takeInboundMessages } from "../../shared/api/im.ts";
import { isRecord } from "../../shared/isRecord.ts";
import { once } from "../../shared/once.ts";
import type { Signal } from "../../shared/Signal.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { handle } from "../api/handle.ts";
import type { RealtimeEventService } from "../api/RealtimeEventService.ts";
import type { SecretStore } from "../secrets/SecretStore.ts";
import { InboundMessages } from "./InboundMessages.ts";

interface ImOptions {
  dataDirectory: string;
  secrets: SecretStore;
  events: RealtimeEventService;
  pageChanged: Signal | undefined;
}

/** What chat channels need outside the page. Nothing of it begins before the page asks. */
export function createIm({ dataDirectory, secrets, events, pageChanged }: ImOptions): HostDomain {
  const messages = new InboundMessages(events);
  pageChanged?.on(() => messages.pageChanged());
  let isReceiving = false;
  const receiver = once(async () => {
    isReceiving = true;
    const { WebhookReceiver } = await import("./WebhookReceiver.ts");
    return new WebhookReceiver({ dataDirectory, secrets, messages });
  });
  return {
    routes(api) {
      handle(api, takeInboundMessages, () => {
        messages.pageListens();
        return { ok: true };
      });
      handle(api, openWebhookReceiver, async ({ networkPlatforms }) =>
        (await receiver()).open(
          Array.isArray(networkPlatforms) ? networkPlatforms.filter(isRecord).map(checked) : undefined,
        ),
      );
    },
    commands: { get_trigger_port: async () => (await (await receiver()).open()).port },
    stop: async () => isReceiving && (await receiver()).close(),
  };
}

function checked({ platform, senderHost }: Record<string, unknown>) {
  return { platform: String(platform), ...(senderHost !== undefined && { senderHost: String(senderHost) }) };
}
