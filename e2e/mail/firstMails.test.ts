import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { saveMailPreferences } from "../../shared/api/mail.ts";
import { SystemPrograms } from "../browser/support/SystemPrograms.ts";
import { openChatWindow, sendMessage } from "../support/chatWindow.ts";
import { answerOf, MailServers } from "../support/mail/MailServers.ts";
import { lacksDovecot } from "../support/mail/TestDovecot.ts";
import type { ModelServer } from "../support/modelServer/ModelServer.ts";
import { reload, type TestHost } from "../support/TestHost.ts";

describe.skipIf(lacksDovecot())("the question before a first mail", () => {
  const programs = new SystemPrograms();
  let servers: MailServers;
  let model: ModelServer;
  let host: TestHost;
  let page: Page;

  beforeAll(async () => {
    servers = await MailServers.start();
    ({ model, host, page } = await openChatWindow({ ...servers.env, ...programs.env }));
    await servers.addAccount(host, "sales@trader.example");
    await answerOf(host, saveMailPreferences, { signature: "Li Wei" });
  });
  afterEach(() => expect(model.refusals).toEqual([]));
  afterAll(async () => {
    await host?.dispose();
    await Promise.all([servers?.stop(), model?.stop()]);
    programs.remove();
  });

  const question = () => page.getByRole("alertdialog");
  const press = (name: string) => question().getByRole("button", { name, exact: true }).click();
  const answer = (text: string) => page.getByText(text, { exact: true }).waitFor();
  const leftTo = () => servers.smtp.received.splice(0).flatMap(({ recipients }) => recipients);
  const mail = (name: string, changes = {}) => ({
    toolCall: "email_send",
    arguments: {
      to: [`${name}@buyer.example`],
      subject: `Lamps for ${name}`,
      text: `Dear **${name}**`,
      ...changes,
    },
  });

  test("shows each mail whole, and one yes can hold for all that the answer sends", async () => {
    const offer = { path: "offer.txt", content: "Pendant lamp, EUR 9.90" };
    model.play(
      [{ toolCall: "write", arguments: offer }],
      [mail("anna", { attachments: [offer.path] }), mail("bo")],
      [mail("eva")],
      ["All three have it."],
    );
    await sendMessage(page, "Offer our lamps to the three new buyers");
    await question().getByText("First mail to anna@buyer.example, bo@buyer.example").waitFor();
    const letters = ["Lamps for anna", "Dear anna -- Li Wei", "Lamps for bo", "Dear bo -- Li Wei"];
    for (const text of [...letters, offer.content])
      await question().getByText(text, { exact: true }).waitFor();
    await question().getByText(offer.path).click();
    await expect.poll(() => programs.calls("xdg-open")).toEqual([expect.stringMatching(/offer\.txt$/)]);
    expect(leftTo()).toEqual([]);
    await press("Send, and whatever else this answer sends");
    await answer("All three have it.");
    expect(leftTo().sort()).toEqual(["anna@buyer.example", "bo@buyer.example", "eva@buyer.example"]);

    model.play([mail("gus"), mail("anna", { subject: "News" })], ["Nobody has it."]);
    await sendMessage(page, "And to Gus");
    await question().getByText("First mail to gus@buyer.example").waitFor();
    await press("Don't send");
    await answer("Nobody has it.");
    expect(leftTo()).toEqual([]);

    // The server knows no such recipient.
    model.play(
      [mail("unknown")],
      ["It came back."],
      [mail("unknown", { subject: "Lamps" })],
      ["Back again."],
    );
    await sendMessage(page, "Write to the shop, too");
    await question().getByText("First mail to unknown@buyer.example").waitFor();
    await press("Send");
    await answer("It came back.");
    await sendMessage(page, "Try once more");
    await answer("Back again.");
  });

  test("is no refusal when the page goes before the answer", async () => {
    model.play([mail("hal")], ["I ask again."]);
    await sendMessage(page, "And Hal");
    await question().getByText("First mail to hal@buyer.example").waitFor();
    await reload(page);
    await page.getByRole("navigation").getByRole("button", { name: "Offer our lamps" }).click();
    await page.getByText("And Hal", { exact: true }).waitFor();
    await sendMessage(page, "Go on");
    await answer("I ask again.");
    const request = JSON.stringify(model.requests.at(-1)?.body.messages);
    expect(request).toContain("没有得到用户的回答，没有执行：发送邮件给 hal@buyer.example");
    expect(leftTo()).toEqual([]);
  });
});
