import { expect, test } from "vitest";
import { channelPersistence } from "./channelPersistence.ts";
import { useIMChannelStore } from "./channelStore.ts";

const HOUR_MS = 60 * 60_000;

test("what older versions have stored is brought up to date, and damage costs nothing else", () => {
  const session = { platform: "slack", chatId: "C1", conversationId: "c", channelId: "a" };
  const archived = (hours: number) => ({ ...session, key: "k", lastActiveAt: Date.now() - hours * HOUR_MS });
  const load = (document: object, version: number) => {
    const migrated = channelPersistence.migrate?.(document, version);
    return channelPersistence.merge?.(migrated, useIMChannelStore.getInitialState());
  };
  const channels = {
    a: {
      id: "a",
      platform: "wechat",
      enabled: true,
      status: "error",
      lastError: "old",
      defaultPushUserIds: ["first"],
    },
    b: { id: "b", platform: "feishu", enabled: true, status: "connected", defaultPushUserIds: ["boss"] },
    c: { id: "c", platform: "slack" },
    broken: null,
  };
  const sessions = {
    direct: { ...session, key: "slack:C1:window" },
    group: { ...session, key: "slack:C1:U1:window" },
  };
  const loaded = load({ channels, sessions, archivedSessions: { kept: archived(1) } }, 1);
  expect(loaded?.channels).toMatchObject({
    a: {
      authMode: "qr",
      status: "unheard",
      lastError: undefined,
      // Nobody has chosen whoever wrote first.
      defaultPushUserIds: [],
    },
    b: { authMode: "app", status: "disconnected", defaultPushUserIds: ["boss"] },
    c: { enabled: false, status: "disconnected" },
  });
  expect(Object.keys(loaded?.channels ?? {})).toEqual(["a", "b", "c"]);
  expect(loaded?.sessions).toMatchObject({ direct: { isDirect: true }, group: { isDirect: false } });
  expect(loaded?.archivedSessions).toEqual({});
  const later = load({ archivedSessions: { young: archived(23), old: archived(25) } }, 4);
  expect(Object.keys(later?.archivedSessions ?? {})).toEqual(["young"]);
});
