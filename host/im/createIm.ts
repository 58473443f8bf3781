import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import {
  openWebhookReceiver,
  startFeishuConnection,
  stopFeishuConnection,
  takeInboundMessages,
} from "../../shared/api/im.ts";
import { FEISHU_STATUS_EVENT, RECEIVED_FILES } from "../../shared/im.ts";
import { isRecord } from "../../shared/isRecord.ts";
import { textOf } from "../../shared/looseValues.ts";
import { once } from "../../shared/once.ts";
import type { Signal } from "../../shared/Signal.ts";
import { failingAs } from "../api/ApiFailure.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { handle } from "../api/handle.ts";
import type { RealtimeEventService } from "../api/RealtimeEventService.ts";
import type { SecretStore } from "../secrets/SecretStore.ts";
import { FeishuWsService } from "./feishu/FeishuWsService.ts";
import { InboundMessages } from "./InboundMessages.ts";

/** How long files that people sent over a chat platform are kept. The chat may come back to them. */
const KEPT_MS = 30 * 24 * 3_600_000;

interface ImOptions {
  dataDirectory: string;
  secrets: SecretStore;
  events: RealtimeEventService;
  pageChanged: Signal | undefined;
  fetch: typeof fetch;
}

/** The host's part of the chat channels. No connection begins before the page asks for it. */
export function createIm({
  dataDirectory,
  secrets,
  events,
  pageChanged,
  fetch: fetchFrom,
}: ImOptions): HostDomain {
  const messages = new InboundMessages(events);
  pageChanged?.on(() => messages.pageChanged());
  let isReceiving = false;
  const receiver = once(async () => {
    isReceiving = true;
    const { WebhookReceiver } = await import("./WebhookReceiver.ts");
    return new WebhookReceiver({ dataDirectory, secrets, messages });
  });
  const feishu = new FeishuWsService({
    connections: {
      // Loaded only when a connection is wanted, since the platform's client library is large.
      async create(credentials, observer) {
        const { OfficialFeishuConnectionFactory } = await import(
          "./feishu/OfficialFeishuConnectionFactory.ts"
        );
        return new OfficialFeishuConnectionFactory(fetchFrom).create(credentials, observer);
      },
    },
    publishStatus: (status) => events.publish(FEISHU_STATUS_EVENT, status),
    deliver: (payload) => messages.deliver(payload),
  });
  return {
    routes(api) {
      handle(api, takeInboundMessages, () => {
        messages.pageListens();
        feishu.repeatStatus();
        return { ok: true };
      });
      handle(api, openWebhookReceiver, async ({ networkPlatforms }) =>
        (await receiver()).open(
          Array.isArray(networkPlatforms) ? networkPlatforms.filter(isRecord).map(checked) : undefined,
        ),
      );
      handle(api, startFeishuConnection, ({ appId, appSecret }) =>
        failingAs(
          "FEISHU_WS_START_ERROR",
          () => feishu.start({ appId: textOf(appId), appSecret: textOf(appSecret) }),
          400,
        ),
      );
      handle(api, stopFeishuConnection, () => feishu.stop());
    },
    start: () => removeOldFiles(join(dataDirectory, RECEIVED_FILES)),
    commands: { get_trigger_port: async () => (await (await receiver()).open()).port },
    async stop() {
      feishu.stop();
      if (isReceiving) await (await receiver()).close();
    },
  };
}

function checked({ platform, senderHost }: Record<string, unknown>) {
  return { platform: String(platform), ...(senderHost !== undefined && { senderHost: String(senderHost) }) };
}

async function removeOldFiles(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const file = join(folder, name);
    const isOld = async () => Date.now() - (await stat(file)).mtimeMs > KEPT_MS;
    if (await isOld().catch(() => false)) await rm(file, { force: true }).catch(() => {});
  }
}
