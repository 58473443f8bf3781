import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MailSendResult } from "../../shared/mail.ts";
import { MailDeliveryJournal } from "./MailDeliveryJournal.ts";
import { MailListCache } from "./MailListCache.ts";
import { CompletedSends } from "./outbox/CompletedSends.ts";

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

test("a mail that the user wants once more leaves once more", async () => {
  const journal = new MailDeliveryJournal(folder);
  const sends = new CompletedSends(journal);
  const send = async (wantedAgainAt?: number) => {
    const { result } = await sends.once("offer", async () => sent, wantedAgainAt);
    return result.duplicate === true;
  };
  expect([await send(), await send()]).toEqual([false, true]);
  vi.advanceTimersByTime(1000);
  const wanted = Date.now();
  expect([await send(wanted), await send(wanted)]).toEqual([false, true]);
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
