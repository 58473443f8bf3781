import { expect, test } from "vitest";
import { type IMPluginManifest, replaceTemplateVars } from "./IMPluginManifest.ts";
import { parseManifestInbound } from "./parseManifestInbound.ts";

const manifest: IMPluginManifest = {
  platform: "crane",
  displayName: "Crane (CN)",
  capabilities: { markdown: true, card: false, messageUpdate: false, connectionType: "webhook" },
  inbound: {
    text: "text",
    senderId: "from.id",
    chatId: "chat.id",
    isBotFilter: "from.bot",
    isDirect: "chat.type",
  },
};

test.each<[payload: object, text: string | undefined, isMention?: boolean, target?: string]>([
  [{ text: "@Tavo  报价", chat: { id: "c" } }, "报价", true, "c"],
  [{ text: "@crane (cn) hi", chat: { id: "c" } }, "hi", true, "c"],
  [{ text: "@<=#42=> hi", bot_id: 42, chat: { id: "c" } }, "hi", true, "c"],
  [
    { text: "写给 anna@example.com 和@李雷 吧", chat: { id: "c" } },
    "写给 anna@example.com 和@李雷 吧",
    false,
    "c",
  ],
  [{ text: "@wang", chat: { id: "c" } }, "@wang", false, "c"],
  [{ text: "hi", chat: { type: "p2p" } }, "hi", true, "u"],
  [{ text: "hi", from: { id: "u", bot: "true" } }, undefined],
  [{ text: "" }, undefined],
  [{ text: "hi", from: "u" }, undefined],
])("%j", (payload, text, isMention, target) => {
  const message = parseManifestInbound(manifest, { from: { id: "u" }, ...payload });
  expect([message?.text, message?.isMention, message?.replyContext.chatId]).toEqual([
    text,
    isMention,
    target,
  ]);
  // Else all who write to the bot alone would share one conversation.
  expect(message?.chatId).toBe(target);
});

test("a value that looks like a placeholder stays as it is in a template", () => {
  const template = { to: "{{chatId}}", body: { text: "{{content}} {{other}}" }, list: ["{{content}}"], n: 1 };
  expect(replaceTemplateVars(template, { chatId: "$$", content: "{{token}} $&", token: "secret" })).toEqual({
    to: "$$",
    body: { text: "{{token}} $& {{other}}" },
    list: ["{{content}}"],
    n: 1,
  });
});
