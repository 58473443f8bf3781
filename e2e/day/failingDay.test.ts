// All that a trader works with fails in turn, and the computer with it.
import { copyFileSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { createSchedule, listSchedules } from "../../shared/api/schedules.ts";
import { OfficePackage } from "../../shared/workbook/OfficePackage.ts";
import { call } from "../subagents/support/ScriptsByTask.ts";
import { answerOf } from "../support/mail/MailServers.ts";
import { lacksDovecot } from "../support/mail/TestDovecot.ts";
import { NetworkDrive } from "../support/NetworkDrive.ts";
import { until } from "../support/TestHost.ts";
import { WorkbookDriver } from "../workbench/WorkbookDriver.ts";
import { processesOf } from "./processesOf.ts";
import { TradersDay } from "./TradersDay.ts";
import { TradingOffice } from "./TradingOffice.ts";

const TASK = {
  name: "Inquiries",
  prompt: "Sum up the inquiries",
  schedule: { frequency: "manual" },
} as const;
const sample = join(import.meta.dirname, "../../shared/workbook/samples/openpyxl.xlsx");

describe.skipIf(lacksDovecot() || !NetworkDrive.canMount())("a failing day", () => {
  const office = new TradingOffice();
  const day = new TradersDay(office);
  const drive = new NetworkDrive();
  const { press, say, sees } = office;
  const quotation = join(drive.folder, "quotation.xlsx");

  beforeAll(() => office.open());
  afterEach(() => expect(office.refusals).toEqual([]));
  afterAll(async () => {
    drive.remove();
    await office.close();
  });

  const composer = () => office.page.locator("main .composer-editor");
  const recipients = () => office.mail.smtp.received.flatMap((mail) => mail.recipients);
  const turnTo = (title: RegExp) => press(title, office.page.getByRole("navigation").first());
  const ask = async (question: string) => {
    await composer().fill(question);
    await composer().press("Enter");
  };
  const mailTo = (address: string) =>
    call("email_send", { to: [address], subject: "Offer", text: "3.85 USD a piece" });

  /** The model's service is gone between two mails of one answer. */
  async function loseModel(): Promise<void> {
    const { page, model, scripts } = office;
    scripts.on("Write to both", mailTo("ade@buyer.example"), [new Promise(() => {})]);
    scripts.on("Continue", mailTo("chidi@buyer.example"), ["Both have it."]);
    await press("New chat");
    await ask("Write to both: ade@buyer.example and chidi@buyer.example");
    await sees("Sent to ade@buyer.example");
    await model.stop();
    await page.locator(".run-notice.is-failure").waitFor();
    await model.restart();
    await press("Continue");
    await sees("Both have it.");
  }

  async function editQuotation(): Promise<void> {
    const { page, programs, scripts } = office;
    copyFileSync(sample, quotation);
    scripts.on("Show the quotation", call("present", { files: [{ path: "quotation.xlsx" }] }), [
      "Here it is.",
    ]);
    await press("New chat");
    programs.choose(drive.folder);
    await press("Work folder");
    await page.getByRole("menuitem", { name: "Choose a folder" }).click();
    await page.getByRole("button", { name: "Stop using this folder" }).waitFor();
    await say("Show the quotation", "Here it is.");
    await page.locator(".file-chip-main", { hasText: "quotation.xlsx" }).click();
    const workbook = new WorkbookDriver(page);
    await workbook.canBeEdited();
    await workbook.type("C3", "850");
  }

  async function loseDrive(): Promise<void> {
    await drive.fallSilent();
    await press("Save");
    await sees("Could not save");
    await ask("Is it right?");
    await sees("This place cannot be reached", office.page.locator(".message-list"));
    await composer().fill("Which colours?");
  }

  /** While the mail server has a mail and has not confirmed it, and a task is running. */
  async function losePower(): Promise<void> {
    const { host, mail, scripts } = office;
    scripts.on("这是一次自动执行的定时任务", [new Promise(() => {})]);
    await answerOf(host, createSchedule, TASK);
    await press("Scheduled tasks");
    await press(TASK.name, office.page.getByRole("main"));
    await press("Run now");
    await until(() => scripts.hasAsked("这是一次自动执行的定时任务"));

    // Else the agent would work in the folder of the last chat.
    await press("New chat");
    const drawer = await day.draftMail();
    mail.smtp.pause = { mail: new Promise(() => {}) };
    await press("Send", drawer);
    await press("Send now");
    await until(() => recipients().length === 3);
    await until(() => readdirSync(join(host.dataDirectory, "unsaved-edits")).length > 0);
    await until(() => readdirSync(join(host.dataDirectory, "unsent-messages")).length > 0);
    await host.kill();
    mail.smtp.pause = {};
    await office.start();
  }

  /** In the middle of an answer, whose connection does not outlast it. */
  async function fallAsleep(): Promise<void> {
    const { host, model, scripts } = office;
    scripts.on("Write to Eva", ["Dear", new Promise(() => {})]);
    await press("New chat");
    await ask("Write to Eva");
    await sees("Dear");
    const ids = processesOf(host.home).map((line) => Number.parseInt(line, 10));
    for (const id of ids) process.kill(id, "SIGSTOP");
    await model.stop();
    await model.restart();
    for (const id of ids) process.kill(id, "SIGCONT");
    scripts.on("Write to Eva", ["Dear Eva"]);
    await press("Try again");
    await sees("Dear Eva");
  }

  test("nothing is lost, and nothing is done twice", async () => {
    await day.signIn();
    await day.importPriceList();
    await day.findBuyers();
    await day.addMailbox();
    await loseModel();
    await editQuotation();
    await loseDrive();
    await losePower();

    const drawer = await day.openBuyer();
    await press("Send", drawer);
    await press("Send now");
    await sees(/^Not confirmed /, drawer);
    await press("It has arrived", drawer);
    await sees(/^Sent /, drawer);
    expect(recipients()).toEqual(["ade@buyer.example", "chidi@buyer.example", "buy@lumo.example"]);

    await turnTo(/^Show the quotation/);
    await composer().getByText("Which colours?").waitFor();
    const workbook = new WorkbookDriver(office.page);
    await workbook.canBeEdited();
    expect(await office.page.getByText("This file has changed elsewhere").count()).toBe(0);
    drive.comeBack();
    // It lies over the workbook's buttons.
    const missedTask = office.page.getByRole("alert").filter({ hasText: "Scheduled tasks missed" });
    await missedTask.getByRole("button", { name: "Close" }).click();
    await workbook.save();
    const saved = await OfficePackage.open(readFileSync(quotation));
    expect(await saved.text("xl/worksheets/sheet1.xml")).toContain("<v>850</v>");
    office.scripts.on("Is it right?", ["It is."]);
    await press("Try again");
    await sees("It is.");

    await fallAsleep();
    await office.host.quit();
    await office.start();
    for (const [title, questions, answers] of [
      [/^Write to both/, [expect.stringMatching(/^Write to both/), "Continue"], ["Both have it."]],
      [/^Show the quotation/, ["Show the quotation", "Is it right?"], ["Here it is.", "It is."]],
      [/^Write to Eva/, ["Write to Eva"], ["Dear Eva"]],
    ] as const) {
      await turnTo(title);
      await sees(answers[0]);
      expect(await office.page.locator(".user-bubble").allInnerTexts()).toEqual(questions);
      expect(await office.page.locator(".answer .markdown").allInnerTexts()).toEqual(answers);
    }
    await day.showPriceList();
    expect(await answerOf(office.host, listSchedules, {})).toMatchObject([{ totalRuns: 1, runs: [{}] }]);
    expect(recipients()).toHaveLength(3);
  });
});
