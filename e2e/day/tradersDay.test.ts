/*
 * Takes one office through a whole working day, then through a crash and damaged files. The tests
 * depend on their order: the first fills the home folder, kills the host and looks for everything
 * again, the second quits that host and searches what it left, the third reads its output. Only
 * then is the quiet folder copied, and every kind of damage starts from that copy.
 */
import { cpSync, rmSync } from "node:fs";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { filesHolding } from "../support/filesHolding.ts";
import { lacksDovecot } from "../support/mail/TestDovecot.ts";
import { processesOf } from "./processesOf.ts";
import { DAMAGES, damageAll, isKept } from "./storedFiles.ts";
import { TradersDay } from "./TradersDay.ts";
import { TradingOffice } from "./TradingOffice.ts";

/**
 * Without verbatimSymlinks a relative link in the copy would be rewritten to point into the folder
 * it was copied from.
 */
const COPY = { recursive: true, verbatimSymlinks: true };
const REMOVE = { recursive: true, force: true, maxRetries: 5 };

describe.skipIf(lacksDovecot())("a trader's day", () => {
  const office = new TradingOffice();
  const day = new TradersDay(office);

  beforeAll(() => office.open());
  afterEach(() => expect(office.refusals).toEqual([]));
  afterAll(() => office.close());

  test("from the price list to the report in a chat, and all of it outlives a crash", async () => {
    await day.signIn();
    await day.importPriceList();
    await day.findBuyers();
    await day.addMailbox();
    await day.writeToBuyer();
    await day.readReply();
    await day.writeQuotation();
    await day.orderDailyReport();

    await office.host.kill();
    await office.start();
    await day.findAllAgain();
  });

  test("no secret lies open in a file or a log, and nothing runs on after the end", async () => {
    const { host, secrets } = office;
    const isLinux = process.platform === "linux";
    expect(processesOf(host.home).length > 2).toBe(isLinux);
    expect(await host.quit()).toBe(0);
    await expect.poll(() => processesOf(host.home)).toEqual([]);
    // Shows that the search finds a text that is there, so that the empty results for the secrets
    // mean something.
    expect(filesHolding(["lumo.example"], host.home)).not.toEqual([]);
    expect(secrets.filter((secret) => filesHolding([secret], host.home).length > 0)).toEqual([]);
    expect(secrets.filter((secret) => office.output.includes(secret))).toEqual([]);
  });

  test("the host has never kept everybody waiting by its own work", () => {
    const standstills = office.output.match(/\[standstill\].*/g) ?? [];
    // Only work that grows with the data takes seconds, whatever the machine. The benchmarks see what is merely slow.
    expect(standstills.filter((line) => Number(/(\d+) ms of them/.exec(line)?.[1]) >= 5_000)).toEqual([]);
  });

  describe("with all stored files damaged", () => {
    // A function, since this body runs while the tests are collected, before the office is opened.
    const evening = () => `${office.host.home}-evening`;
    beforeAll(() => cpSync(office.host.home, evening(), COPY));
    afterAll(() => rmSync(evening(), REMOVE));

    test.each(Object.entries(DAMAGES))("to %s, the work goes on and no file is lost", async (_, damage) => {
      const { home } = office.host;
      rmSync(home, REMOVE);
      cpSync(evening(), home, COPY);
      const files = damageAll(home, damage);
      // With no files damaged, the search for lost ones below would pass without proving anything.
      expect(files.size).toBeGreaterThan(20);

      await office.start();
      await day.workOnInEveryPlace();
      expect(await office.host.quit()).toBe(0);
      const lost = [...files].filter(([path, damaged]) => !isKept(path, damaged));
      expect(lost.map(([path]) => path)).toEqual([]);
    });
  });
});
