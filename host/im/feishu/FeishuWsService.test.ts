import { expect, test } from "vitest";
import type { FeishuWsStatus, InboundPayload } from "../../../shared/im.ts";
import { type FeishuConnectionObserver, FeishuWsService } from "./FeishuWsService.ts";

const appId = "cli_0123456789ABCDEF";

function startService() {
  const opened: { appSecret: string; observer: FeishuConnectionObserver; isClosed: boolean }[] = [];
  const statuses: FeishuWsStatus[] = [];
  const delivered: InboundPayload[] = [];
  const service = new FeishuWsService({
    connections: {
      async create({ appSecret }, observer) {
        const connection = { appSecret, observer, isClosed: false };
        opened.push(connection);
        return {
          async start() {
            if (appSecret === "refused") throw new Error("no network");
          },
          close() {
            connection.isClosed = true;
          },
        };
      },
    },
    publishStatus: (status) => statuses.push(status),
    deliver: (payload) => delivered.push(payload),
  });
  return { service, opened, statuses, delivered };
}

test("only the newest connection is heard, and every other one is closed", async () => {
  const { service, opened, statuses, delivered } = startService();
  // The second comes while the first is still being made.
  await Promise.all(["one", "two"].map((appSecret) => service.start({ appId, appSecret })));
  await service.start({ appId: ` ${appId} `, appSecret: " three " });
  expect(opened.map(({ appSecret }) => appSecret)).toEqual(["one", "two", "three"]);
  const before = statuses.length;
  for (const { observer } of opened) {
    observer.onReady();
    observer.onMessage({ message: {} });
  }
  expect([statuses.length - before, delivered.length]).toEqual([1, 1]);
  expect(service.getStatus()).toMatchObject({ connected: true });

  // What can't be an app leaves the connection as it is.
  await expect(service.start({ appId: "cli_1", appSecret: "x" })).rejects.toThrow("飞书 App ID 格式无效");
  await expect(service.start({ appId, appSecret: " " })).rejects.toThrow("飞书 App Secret 不能为空");
  expect([service.getStatus().connected, opened[2]?.isClosed]).toEqual([true, false]);

  service.stop();
  opened[2]?.observer.onReconnecting(1);
  expect(service.getStatus()).toMatchObject({ connected: false, connecting: false });
  expect(opened.slice(1).map(({ isClosed }) => isClosed)).toEqual([true, true]);
});

test("a connection that can't be started tells why", async () => {
  const { service, statuses } = startService();
  await expect(service.start({ appId, appSecret: "refused" })).rejects.toThrow("no network");
  expect(statuses.map(({ connecting, error }) => [connecting, error])).toEqual([
    [true, null],
    [false, "no network"],
  ]);
});
