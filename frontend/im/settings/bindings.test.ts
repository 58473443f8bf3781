import { expect, test } from "vitest";
import type { IMChannel } from "../store/IMChannel.ts";
import { feishuRebinding } from "./bindings.ts";

const registration = { appId: "new", appSecret: "s", platform: "feishu", ownerOpenId: "me-in-new" } as const;

test.each<[situation: string, appId: string, allowedUsers: string[], expected: object]>([
  [
    "another app: its owner, since it knows nobody by the old ids",
    "old",
    ["me", "anna"],
    { allowedUsers: [], defaultPushUserIds: [] },
  ],
  ["the same app: as before", "new", ["me-in-new", "anna"], {}],
])("who is known to a Feishu bot that is bound again to %s", (_, appId, allowedUsers, expected) => {
  const channel = { appId, ownerId: "me", allowedUsers, defaultPushUserIds: ["me"] } as unknown as IMChannel;
  expect({ ...channel, ...feishuRebinding(channel, registration) }).toMatchObject({
    appId: "new",
    ownerId: "me-in-new",
    allowedUsers,
    defaultPushUserIds: ["me"],
    ...expected,
  });
});
