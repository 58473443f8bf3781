import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MailSendResult } from "../../shared/mail.ts";
import { MailDeliveryJournal } from "./MailDeliveryJournal.ts";
import { MailListCache } from "./MailListCache.ts";
import { CompletedSends } from "./outbox/CompletedSends.ts";
import { type MailCarrier, Outbox } from "./outbox/Outbox.ts";

const HOUR = 3_600_000;
const sent: MailSendResult = {
  success: true,
  messageId: "<1@test>",
  response: "250 OK",
  accountId: "a",
  accepted: ["Anna@buyer.example"],
  rejected: [],
};

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tavo-mail-"));
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

test("a cached list is fresh for half a minute, and outlives a restart by six hours", () => {
  const cache = new MailListCache(folder);
  const keys = ["a:INBOX:x", "a:INBOX2:x", "b:INBOX:x"];
  for (const key of keys) cache.set(key, []);
  cache.invalidate("a", "INBOX");
  const freshness = (of: MailListCache) => keys.map((key) => of.get(key)?.fresh);
  vi.advanceTimersByTime(29_000);
  expect(freshness(cache)).toEqual([undefined, true, true]);
  vi.advanceTimersByTime(5 * HOUR);
  expect(freshness(new MailListCache(folder))).toEqual([undefined, false, false]);
  vi.advanceTimersByTime(2 * HOUR);
  expect(freshness(new MailListCache(folder))).toEqual([undefined, undefined, undefined]);
});

test("a send is remembered for a day, also by the next start; a failed one not at all", async () => {
  const journal = new MailDeliveryJournal(folder);
  let sends = new CompletedSends(journal);
  const send = async () => (await sends.once("key", async () => sent)).result;
  const refused = sends.once("key", (note) => {
    note(sent);
    return Promise.reject(new Error("refused"));
  });
  await expect(refused).rejects.toThrow("refused");
  sends = new CompletedSends(journal);
  expect(await send()).toEqual(sent);
  sends = new CompletedSends(journal);
  vi.advanceTimersByTime(23 * HOUR);
  expect(await send()).toEqual({ ...sent, duplicate: true });
  vi.advanceTimersByTime(2 * HOUR);
  expect(await send()).toEqual(sent);
  journal.close();
});

test("a send that the program's end has cut off is told to the next one to the same people, once", async () => {
  const journal = new MailDeliveryJournal(folder);
  const handedOver = Promise.withResolvers<void>();
  const cutOff = (note: (result: MailSendResult) => void) => {
    note(sent);
    handedOver.resolve();
    return new Promise<MailSendResult>(() => {});
  };
  void new CompletedSends(journal).once("first words", cutOff, "to Anna");
  await handedOver.promise;
  const sends = new CompletedSends(journal);
  const send = async (words: string) => (await sends.once(words, async () => sent, "to Anna")).result;
  expect(await send("other words")).toEqual({ ...sent, duplicate: true });
  for (const words of ["third words", "fourth words"]) expect(await send(words)).toEqual(sent);
  journal.close();
});

test("who goes on in another chat after a crash hears to whom the run that was cut off has written", async () => {
  const journal = new MailDeliveryJournal(folder);
  const start = () =>
    new Outbox({
      mail: {
        getPreferences: () => ({ signature: "" }),
        listAccounts: () => [],
        findDeliveryHistory: () => [],
      },
      customers: { admit: async () => undefined, noteSent: async () => {} },
      completedSends: new CompletedSends(journal),
    } as never);
  let outbox = start();
  const send = async (conversationId: string, name: string, text: string, carrier: MailCarrier) => {
    const { notice } = await outbox.send({
      mail: { to: [`${name}@buyer.example`], subject: "Offer", text },
      agent: { conversationId, isAutomatic: false, again: false },
      carrier,
    });
    return notice?.code;
  };
  const leaves = async () => sent;
  await send("finished chat", "carl", "first words", leaves);
  outbox.endRun("finished chat");
  await send("first chat", "bob", "first words", leaves);
  expect(await send("first chat", "bob", "a second mail", leaves)).toBeUndefined();
  const handedOver = Promise.withResolvers<void>();
  void send("first chat", "anna", "first words", (_, note) => {
    note({ ...sent, unconfirmed: true });
    handedOver.resolve();
    return new Promise(() => {});
  });
  await handedOver.promise;
  outbox = start();
  const heard = [];
  for (const name of ["anna", "bob", "carl"])
    for (const words of ["other words", "what the user wants all the same"])
      heard.push(await send("next chat", name, words, leaves));
  expect(heard).toEqual([
    "mail.mayHaveLeft",
    undefined,
    "mail.otherHadLeft",
    undefined,
    undefined,
    undefined,
  ]);
  journal.close();
});

test("the journal has one row for each recipient of a mail, newest first", () => {
  const journal = new MailDeliveryJournal(folder);
  const anna = "anna@buyer.example";
  journal.recordSmtp({ to: [anna], cc: [anna.toUpperCase(), "bo@buyer.example"], subject: "Offer" }, sent);
  for (const taskId of [7, undefined, undefined, 7]) {
    vi.advanceTimersByTime(1000);
    journal.recordCloudQueued({ recipient: ` ${anna}`, subject: "Hello", taskId });
  }
  const rows = journal.findByRecipient(anna.toUpperCase());
  expect(rows.map(({ state, providerMessageId }) => [state, providerMessageId])).toEqual([
    ["cloud_queued", "7"],
    ["cloud_queued", undefined],
    ["cloud_queued", undefined],
    ["smtp_accepted", "<1@test>"],
  ]);
  expect(journal.findByRecipient(anna, -3)).toHaveLength(1);
  expect(journal.findByRecipient("bo@buyer.example")).toMatchObject([{ state: "smtp_submitted" }]);
  journal.close();
});

test("a journal that cannot be opened fails no send", () => {
  mkdirSync(join(folder, "mail-delivery-journal.sqlite"));
  const journal = new MailDeliveryJournal(folder);
  journal.recordSmtp({ to: ["anna@buyer.example"], subject: "Offer" }, sent);
  expect(journal.findByRecipient("anna@buyer.example")).toEqual([]);
});
