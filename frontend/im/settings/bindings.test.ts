import { expect, test } from "vitest";
import type { IMChannel } from "../store/IMChannel.ts";
import { feishuRebinding } from "./bindings.ts";

const registration = { appId: "new", appSecret: "s", platform: "feishu", ownerOpenId: "me-in-new" } as const;

test.each<[situation: string, appId: string, allowedUsers: string[], expected: string[]]>([
  ["another app: its owner, since it knows nobody by the old ids", "old", ["me", "anna"], ["me-in-new"]],
  ["the same app: as before", "new", ["me-in-new", "anna"], ["me-in-new", "anna"]],
  ["open to all: as before", "old", [], []],
])("who may use a Feishu bot that is bound again to %s", (_, appId, allowedUsers, expected) => {
  const channel = { appId, allowedUsers, defaultPushUserIds: ["me"] } as unknown as IMChannel;
  const binding = feishuRebinding(channel, registration);
  expect(binding).toMatchObject({ appId: "new", allowedUsers: expected, defaultPushUserIds: ["me-in-new"] });
});
