import { describe, expect, test } from "vitest";
import { readJovSettings } from "../../shared/api/jov.ts";
import { listMailAccounts, readMailPreferences } from "../../shared/api/mail.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { signIn } from "../support/cloud/signIn.ts";
import { connectModel } from "../support/connectModel.ts";
import { filesHolding } from "../support/filesHolding.ts";
import { answerOf, MAIL_PASSWORD } from "../support/mail/MailServers.ts";
import { lacksDovecot } from "../support/mail/TestDovecot.ts";
import { MailWindow } from "./MailWindow.ts";

describe.skipIf(lacksDovecot())("setting up mail", () => {
  const app = new MailWindow();
  const dialog = () => app.page.getByRole("dialog");

  test("the agent prepares an account, and the code that the user types goes past the conversation", async () => {
    const { page, model, servers, host } = app;
    const [imap_port, smtp_port] = [servers.imap.tlsPort, servers.smtp.port];
    const account = {
      email: "li@trader.example",
      imap_host: "127.0.0.1",
      smtp_host: "127.0.0.1",
      imap_port,
      smtp_port,
    };
    const say = async (text: string) => {
      await page.locator(".composer-editor").fill(text);
      await page.keyboard.press("Enter");
    };
    await connectModel(page);
    model.otherwise = () => ["Mailbox"];
    model.play([{ toolCall: "email_account_prepare", arguments: account }], ["Please enter your code."]);
    await say("Add my mailbox");
    await app.sees("Please enter your code.");
    const card = page.getByRole("form", { name: "Connect your mailbox" });
    await expect
      .poll(() => card.innerText())
      .toMatch(new RegExp(`127.0.0.1:${imap_port}\\s+SMTP\\s+127.0.0.1:${smtp_port}`));
    await card.getByRole("textbox").fill("wrong");
    await app.press("Save and test");
    await app.sees(/IMAP Login failed.*; SMTP Login failed/);
    expect(await accessibilityFaults(page, "form")).toEqual([]);
    await card.getByRole("textbox").fill(MAIL_PASSWORD);
    await app.press("Save and test");
    await app.sees("li@trader.example is connected");
    model.play([{ toolCall: "email_accounts_list", arguments: {} }], ["It works."]);
    await say("Does it work?");
    await app.sees("It works.");

    await host.quit();
    expect(filesHolding([MAIL_PASSWORD], host.home)).toEqual([]);
    expect(JSON.stringify(model.requests)).toContain("hasCredential");
    expect(JSON.stringify(model.requests) + host.output).not.toContain(MAIL_PASSWORD);

    await app.restart();
    await app.page
      .getByRole("button", { name: /^(Mailbox|Add my mailbox)/ })
      .first()
      .click();
    await app.sees("li@trader.example is connected");
  });

  test("a failed test keeps the form, and the next try mends the same account", async () => {
    const { page, servers } = app;
    await app.press("Mail");
    await app.press("Add mailbox");
    await page.getByLabel("Email address").fill("typo@trader.example");
    const code = page.getByRole("textbox", { name: "App password" });
    await code.fill("wrong");
    await app.press("Save and test");
    await app.sees("The servers of this provider are not known");
    await app.press("Advanced server settings");
    for (const [name, port] of [
      ["IMAP", servers.imap.tlsPort],
      ["SMTP", servers.smtp.port],
    ] as const) {
      const server = page.getByRole("group", { name });
      await server.getByLabel("Host").fill("127.0.0.1");
      await server.getByLabel("Port").fill(String(port));
    }
    await app.press("Save and test");
    await app.sees("SMTP: Login failed");
    expect(await accessibilityFaults(page, "[role=dialog]")).toEqual([]);
    await page.getByLabel("Email address").fill("right@trader.example");
    await code.fill(MAIL_PASSWORD);
    await app.press("Save and test");
    await dialog().getByText("Connected", { exact: true }).waitFor();
    expect(servers.smtp.logins.at(-1)?.name).toBe("right@trader.example");
    expect(await answerOf(app.host, listMailAccounts, {})).toHaveLength(1);
    // Behind the dialog: the first password did not open them.
    const folders = page.getByRole("navigation", { name: "Folders", includeHidden: true });
    await folders.getByText("Sent", { exact: true }).waitFor();

    await app.press("Delete");
    await app.press("Delete", page.getByRole("alertdialog"));
    await app.sees("No email accounts yet");
    await app.closeDialog();
  });

  test("the signature editor keeps the caret through Chinese input and pasting, and saves only what is safe", async () => {
    const { page } = app;
    await app.press("Mail");
    await app.press("Add mailbox");
    await page.getByRole("tab", { name: "Preferences" }).click();
    const editor = page.getByRole("textbox", { name: "Your signature" });
    await editor.pressSequentially("Li  Sales");
    for (const _ of " Sales") await editor.press("ArrowLeft");
    const inputMethod = await page.context().newCDPSession(page);
    for (const text of ["l", "li", "liwei"]) {
      await inputMethod.send("Input.imeSetComposition", {
        text,
        selectionStart: text.length,
        selectionEnd: text.length,
      });
    }
    await inputMethod.send("Input.insertText", { text: "李伟" });
    await page.evaluate(() =>
      document.execCommand("insertHTML", false, '<span style="color:red">先生</span><img src="x">'),
    );
    await page.keyboard.type(",");
    await editor.press("End");
    for (const _ of "Sales") await editor.press("Shift+ArrowLeft");
    await app.press("Bold");
    await app.press("Insert link");
    await page.getByLabel("Link address").fill("https://trader.example");
    await page.keyboard.press("Enter");
    await app.press("HTML");
    const html = await editor.inputValue();
    expect(html).toMatch(/^Li 李伟先生, (<b>)?<a href="https:\/\/trader\.example">(<b>)?Sales(<\/[ab]>){2}$/);

    await page.getByRole("tab", { name: "Accounts" }).click();
    await app.press("Keep editing", page.getByRole("alertdialog"));
    await page.getByRole("alertdialog").waitFor({ state: "detached" });
    await editor.fill(`${html}<script>steal()</script>`);
    const replyAddress = page.getByRole("textbox", { name: "Default reply address" });
    await replyAddress.fill("no address");
    await app.press("Save");
    await app.sees("The reply address is not valid");
    expect((await answerOf(app.host, readMailPreferences, {})).signature).toBe("");
    await replyAddress.fill("reply@trader.example");
    await app.press("Save");
    await expect.poll(() => editor.inputValue()).toBe(html);
    expect((await answerOf(app.host, readMailPreferences, {})).signature).toBe("Li 李伟先生, Sales");
    expect(await answerOf(app.host, readJovSettings, {})).toEqual({
      default_reply_email: "reply@trader.example",
    });
    await app.closeDialog();
  });

  test("cloud delivery shows credit and records, acts on all of them and moves credit in", async () => {
    const { page, jov, cloud } = app;
    const rows = page.getByRole("main").getByRole("listitem");
    const openPanel = async () => {
      await app.press("Mail");
      await page.getByRole("button", { name: "Cloud delivery" }).click();
    };
    const confirm = async (action: string) => app.press(action, page.getByRole("alertdialog"));
    for (let Id = 1; Id <= 60; Id++) {
      const record = {
        Email: `buyer${Id}@firm.example`,
        SubjectContent: "Offer",
        CreateTime: "2025-01-05 10:00:00",
      };
      jov.records.push({
        ...record,
        Id,
        Status: Id % 3,
        IsOpen: Number(Id === 1),
        ReplyEmail: "reply@trader.example",
      });
    }
    await openPanel();
    await app.sees("Sign in to your cloud account");
    expect(jov.requests).toEqual([]);
    await app.press("New chat");
    await signIn(page, cloud.state.addAccount());
    jov.failOnce.set("sendRecord/list", 500);
    await openPanel();
    await app.sees("Jov request failed with HTTP 500");
    await app.press("Try again");
    await app.press("Load more");
    await expect.poll(() => rows.count()).toBe(60);
    expect(await accessibilityFaults(page, "main")).toEqual([]);
    await rows.first().getByText("Opened").click();
    await dialog().getByText("reply@trader.example").waitFor();
    await app.closeDialog();

    await app.choose(app.filter("Delivery status"), "Waiting");
    await expect.poll(() => rows.count()).toBe(20);
    jov.failOnce.set("sendRecord/cancelAll", "队列正忙");
    await app.press("Cancel all");
    await confirm("Cancel all");
    await app.sees("队列正忙");
    await confirm("Cancel all");
    await app.sees("No delivery records");
    await app.press("Resend all");
    await confirm("Resend all");
    await expect.poll(() => rows.count()).toBe(40);
    await page.getByRole("searchbox").fill("buyer3@firm.example");
    await page.keyboard.press("Enter");
    await expect.poll(() => rows.count()).toBe(1);
    await app.choose(app.filter("Time range"), "Today");
    await app.sees("No delivery records");

    await app.press("Top up");
    const amount = page.getByLabel("Amount");
    await amount.fill("301");
    await amount.press("Enter");
    await app.sees("You can move 300 at most");
    await amount.fill("200");
    await app.press("Next");
    await page.keyboard.press("Escape");
    await app.press("Next");
    await app.press("Move credit");
    await app.sees("Your credit went from 1,000 to 1,200");
    await app.sees("/ 1,200");
  });
});
