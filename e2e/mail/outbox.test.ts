import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { utils, type WorkBook, write } from "@e965/xlsx";
import { ImapFlow } from "imapflow";
import { simpleParser } from "mailparser";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { ChatClient } from "../support/ChatClient.ts";
import { MAIL_PASSWORD, MailServers } from "../support/mail/MailServers.ts";
import { rawMessage } from "../support/mail/messages.ts";
import { lacksDovecot } from "../support/mail/TestDovecot.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost } from "../support/TestHost.ts";
import { playCalls, resultsOf, resultsSeenBy, type ToolCall, turnOf } from "../tools/support/toolCalls.ts";

const EMAIL = "sales@trader.example";

describe.skipIf(lacksDovecot())("a mail of the agent", () => {
  let servers: MailServers;
  let model: ModelServer;
  let host: TestHost;

  beforeAll(async () => {
    [servers, model] = await Promise.all([MailServers.start(), ModelServer.start()]);
    host = await TestHost.start({ env: servers.env });
    await servers.addAccount(host, EMAIL);
  });
  afterEach(() => expect(model.refusals).toEqual([]));
  afterAll(() => Promise.all([host?.dispose(), servers?.stop(), model?.stop()]));

  const newChat = () => new ChatClient(host, model, { permissionMode: "autonomous" });
  async function resultOfLast(chat: ChatClient, ...calls: ToolCall[]) {
    await turnOf(chat, model, ...calls);
    const result = resultsSeenBy(model).at(-1) ?? "";
    return result.startsWith("{") ? JSON.parse(result) : result;
  }

  test("answers a customer once, whichever chat or program has done so", async () => {
    const to = ["anna@buyer.example"];
    const deputy = ["sven@buyer.example"];
    const words = Buffer.from(`I am away until Monday. Please write to ${deputy}.`).toString("base64");
    for (const id of ["ours", "theirs"]) {
      const headers = { "Message-ID": `<${id}@buyer.example>`, Subject: id };
      servers.imap.deliver(EMAIL, rawMessage({ ...headers, "Content-Transfer-Encoding": "base64" }, words));
    }
    const answer = (uid: number, changes = {}): ToolCall => [
      "email_send",
      { to, subject: "Re: Inquiry", text: "Yes, we have them.", answers: { uid }, ...changes },
    ];
    const toOthers = answer(1, { to: ["marco@buyer.example"] });
    expect(await resultOfLast(newChat(), toOthers)).toContain("marco@buyer.example 不在所回复的邮件中");
    expect(await resultOfLast(newChat(), answer(1, { to: deputy }))).toMatchObject({ accepted: deputy });

    const phone = new ImapFlow({
      host: "127.0.0.1",
      port: servers.imap.tlsPort,
      secure: true,
      tls: { ca: servers.certificate.cert },
      auth: { user: EMAIL, pass: MAIL_PASSWORD },
      logger: false,
    });
    await phone.connect();
    const fromPhone = {
      From: EMAIL,
      "In-Reply-To": "<theirs@buyer.example>",
      Date: "Mon, 06 Jul 2026 10:00:00 +0000",
    };
    await phone.append("已发送", rawMessage(fromPhone, "Gladly, from my phone."));
    await phone.mailboxOpen("INBOX");
    await phone.messageFlagsAdd("2", ["\\Answered"], { uid: true });
    await phone.logout();

    const { messages } = await resultOfLast(newChat(), ["email_search", {}]);
    expect(messages).toMatchObject([
      { subject: "theirs", answered: true, unread: true },
      { subject: "ours", answered: true, unread: false },
    ]);
    // Whether the customer has answered these, no server knows.
    const sent = await resultOfLast(newChat(), ["email_search", { mailbox: "已发送" }]);
    expect(sent.messages[0]).not.toHaveProperty("answered");
    const other = { text: "Yes, in stock." };
    // Nobody is asked for what would be refused afterwards.
    expect(await resultOfLast(new ChatClient(host, model), answer(1, other))).toMatch(
      /已经回复过（\d\d:\d\d “Yes, we have them.”）/,
    );
    expect(await resultOfLast(newChat(), answer(2, other))).toMatch(
      /^这封邮件已经回复过（2026-07-06 .*“Gladly, from my phone.”）/,
    );
    expect(servers.smtp.received.splice(0)).toHaveLength(1);
    // The user is asked for nothing that the model has insisted on before it knew why not.
    const insisting = answer(2, { ...other, again: true });
    const chat = newChat();
    expect(await resultOfLast(chat, insisting)).toContain("已经回复过");
    expect(await resultOfLast(chat, insisting)).toMatchObject({ accepted: to });
    expect(await resultOfLast(chat, insisting)).toMatchObject({ duplicate: true });
    expect(servers.smtp.received.splice(0)).toHaveLength(1);

    // Who has written twice about one matter needs no second answer.
    const earlier = { Subject: "Any news?", Date: "Mon, 06 Jul 2026 10:00:00 +0000" };
    servers.imap.deliver(EMAIL, rawMessage(earlier), new Date(Date.now() - 3_600_000));
    const found = await resultOfLast(newChat(), ["email_search", { subject: "news" }]);
    const sentToSenderSince = expect.stringContaining("“Re: Inquiry”");
    expect(found.messages).toMatchObject([{ answered: false, sentToSenderSince }]);
    const second = newChat();
    expect(await resultOfLast(second, answer(3, other))).toMatch(/已于 \d\d:\d\d 给他发过“Re: Inquiry”/);
    expect(servers.smtp.received.splice(0)).toEqual([]);
    expect(await resultOfLast(second, answer(3, { ...other, again: true }))).toMatchObject({ accepted: to });
    expect(servers.smtp.received.splice(0)).toHaveLength(1);
  });

  test("speaks of no file that is not there, unless the agent insists, who then hears of all else", async () => {
    writeFileSync(join(host.home, "invoice.pdf"), "x");
    servers.imap.deliver(EMAIL, rawMessage({ From: "gus@buyer.example", Subject: "Invoice?" }));
    const { messages } = await resultOfLast(newChat(), ["email_search", { from: "gus" }]);
    const answer = (changes = {}): ToolCall => {
      const text = "Please find our invoice attached.";
      const mail = { to: ["gus@buyer.example"], subject: "Re: Invoice?", text, answers: messages[0] };
      return ["email_send", { ...mail, ...changes }];
    };
    const [first, second] = [newChat(), newChat()];
    expect(await resultOfLast(first, answer())).toContain("没有附上文件");
    const withFile = answer({ attachments: ["invoice.pdf"] });
    expect(await resultOfLast(first, withFile)).toMatchObject({ success: true });
    expect(await resultOfLast(second, answer())).toContain("没有附上文件");
    expect(await resultOfLast(second, answer({ again: true }))).toContain("已经回复过");
    expect(await resultOfLast(second, answer({ again: true }))).toMatchObject({ success: true });
    expect(servers.smtp.received.splice(0)).toHaveLength(2);
  });

  test("gives away no cost price, be it in sight or only hidden, unless the agent insists", async () => {
    const sheet = utils.aoa_to_sheet([
      ["", "", "29 December"],
      ["Item", "Price", "Cost", "Margin", ""],
      ["Lamp", 9, 5, { t: "n", v: 4, f: "B3-C3" }],
      ["Old lamp", 7],
      ["Plug", 3],
    ]);
    const book: WorkBook = { SheetNames: ["Offer"], Sheets: { Offer: sheet } };
    const save = () => writeFileSync(join(host.home, "offer.xlsx"), write(book, { type: "buffer" }));
    const text = "Our offer is attached.";
    const offer = (to: string): ToolCall => [
      "email_send",
      { to: [to], subject: "Offer", text, attachments: ["offer.xlsx"] },
    ];
    const sent = { success: true };
    // A group of empty columns hides nothing.
    sheet["!cols"] = [{}, {}, {}, {}, { hidden: true }];
    save();
    expect(await resultOfLast(newChat(), offer("eva@buyer.example"))).toContain(
      "对方能看到“Cost”列；“Margin”列。",
    );

    sheet["!cols"] = [{}, {}, { hidden: true }, { hidden: true }];
    sheet["!rows"] = [{}, {}, {}, { hidden: true }];
    utils.book_append_sheet(book, utils.aoa_to_sheet([["Factory", "Li Wei"]]), "Sources");
    utils.book_set_sheet_visibility(book, "Sources", 2);
    save();
    const chat = newChat();
    expect(await resultOfLast(chat, offer("eli@buyer.example"))).toContain(
      "offer.xlsx: Offer!C:C “Cost”, Offer!D:D “Margin”, Offer!4:4 “Old lamp”, Sources “Factory”。",
    );
    expect(servers.smtp.received).toEqual([]);
    const same = offer("eli@buyer.example");
    model.play([{ toolCall: same[0], arguments: same[1] }]);
    expect(await resultOfLast(chat, same)).toMatchObject(sent);
    expect(await resultOfLast(newChat(), offer("boss@trader.example"))).toMatchObject(sent);
    writeFileSync(join(host.home, "offer.xlsx"), "no workbook");
    expect(await resultOfLast(newChat(), offer("emil@buyer.example"))).toMatchObject(sent);
    expect(servers.smtp.received.splice(0)).toHaveLength(3);
  });

  test("shows no company the addresses of another one, unless they know each other", async () => {
    const chat = newChat();
    const mail = (to: string[], changes = {}): ToolCall => [
      "email_send",
      { to, subject: "Lamps", text: "Our new lamps are here.", ...changes },
    ];
    const both = ["ida@north.example", "ole@south.example"];
    expect(await resultOfLast(chat, mail(both))).toContain("会看到彼此的地址");
    expect(servers.smtp.received).toEqual([]);
    expect(await resultOfLast(chat, mail(both, { again: true }))).toMatchObject({ accepted: both });
    const colleagues = { cc: ["ib@west.example", `boss@${EMAIL.split("@")[1]}`] };
    expect(await resultOfLast(chat, mail(["isa@west.example"], colleagues))).toMatchObject({ success: true });
    expect(servers.smtp.received.splice(0)).toHaveLength(2);
  });

  test("reminds nobody who has answered the last one, or whom that has not reached", async () => {
    const answer = { Subject: "Re: Offer" };
    const daemon = { From: "Mail System <MAILER-DAEMON@trader.example>", "Auto-Submitted": "auto-replied" };
    const reactions: [name: string, headers: Record<string, string>, words: string, receivedAt?: Date][] = [
      ["declined", answer, "We buy elsewhere, thanks."],
      ["away", { ...answer, "Auto-Submitted": "auto-replied" }, "I am away until Monday."],
      ["gone", { ...daemon, "In-Reply-To": "" }, "<gone@buyer.example>: 550 User unknown"],
      ["earlier", answer, "Answered since.", new Date(Date.now() - 60_000)],
      ["silent", { "In-Reply-To": "" }, "About something else."],
      ["thanked", { ...answer, From: "thanked@buyer.example" }, "No need, thanks."],
      ["bothered", { ...answer, From: "bothered@buyer.example" }, "Bitte schreiben Sie uns nicht mehr."],
    ];
    const mailTo = (name: string, text: string, again = false): ToolCall => [
      "email_send",
      { to: [`${name}@buyer.example`], subject: "Offer", text, again },
    ];
    for (const [name, headers, words, receivedAt] of reactions) {
      const { messageId } = await resultOfLast(newChat(), mailTo(name, "Our prices"));
      const head = { From: "Eva <eva@buyer.example>", "In-Reply-To": messageId, ...headers };
      servers.imap.deliver(EMAIL, rawMessage(head, words), receivedAt);
    }
    const inquiry = { From: "asking@buyer.example", Subject: "Lamps" };
    servers.imap.deliver(EMAIL, rawMessage(inquiry, "Which price?"), new Date(Date.now() - 60_000));
    for (const [name, subject] of [
      ["thanked", "Re: Offer"],
      ["bothered", "Re: Offer"],
      ["asking", "Re: Lamps"],
    ]) {
      const { messages } = await resultOfLast(newChat(), ["email_search", { from: name }]);
      const mail = { to: [`${name}@buyer.example`], subject, text: "Thank you.", answers: messages[0] };
      expect(await resultOfLast(newChat(), ["email_send", mail])).toMatchObject({ accepted: mail.to });
    }
    const results = [];
    for (const [name] of reactions) results.push(await resultOfLast(newChat(), mailTo(name, "Any news?")));
    expect(results).toEqual([
      expect.stringContaining("eva@buyer.example 已来信"),
      expect.objectContaining({ accepted: ["away@buyer.example"] }),
      expect.stringContaining("550 User unknown"),
      expect.objectContaining({ accepted: ["earlier@buyer.example"] }),
      expect.objectContaining({ accepted: ["silent@buyer.example"] }),
      expect.stringContaining("No need, thanks."),
      expect.stringContaining("Bitte schreiben Sie uns nicht mehr."),
    ]);
    const toAsking = { to: ["asking@buyer.example"], text: "Hello" };
    const reminder: ToolCall = ["email_send", { ...toAsking, subject: "Any news on the lamps?" }];
    expect(await resultOfLast(newChat(), reminder)).toContain("Which price?");
    const news = (name: string): ToolCall => [
      "email_send",
      { to: [`${name}@buyer.example`], subject: "We have moved", text: "Hello" },
    ];
    expect(await resultOfLast(newChat(), news("asking"))).toMatchObject({ accepted: toAsking.to });
    expect(await resultOfLast(newChat(), news("bothered"))).toContain("schreiben Sie uns nicht mehr");
    const chat = newChat();
    expect(await resultOfLast(chat, mailTo("declined", "One more", true))).toContain("已来信");
    expect(await resultOfLast(chat, mailTo("declined", "One more", true))).toMatchObject({
      accepted: ["declined@buyer.example"],
    });
    servers.smtp.received.splice(0);
  });

  test("does not leave again when the user only asks for it, and does when he wants it", async () => {
    const mail = { to: ["bo@buyer.example"], subject: "Offer", text: "Our prices" };
    const chat = newChat();
    const results = [];
    for (const again of [false, false, true, false])
      results.push(await resultOfLast(chat, ["email_send", { ...mail, again }]));
    expect(results.map(({ duplicate }) => duplicate === true)).toEqual([false, true, false, true]);
    expect(results[1].note).toMatch(/已于 \d\d:\d\d 发出/);
    expect(servers.smtp.received.splice(0)).toHaveLength(2);
  });

  test("to an address that is none stands below the answer as not sent", async () => {
    const mail = (to: string): ToolCall => ["email_send", { to, subject: "Prices", text: "Our prices" }];
    playCalls(model, mail("Piotr <piotr@ogrodidom>"), mail("Anna Berger"));
    const run = await new ChatClient(host, model).say("Send the visitors our prices");
    await run.end();
    const [unsent, named] = resultsOf(run);
    expect(unsent).toMatchObject({ noticeCard: { sentMail: { recipients: ["piotr@ogrodidom"] } } });
    expect(named).not.toHaveProperty("noticeCard");
  });

  test("whose call the model has broken stands below the answer as not sent", async () => {
    const toolCall = "email_send";
    const steps = [
      { toolCall, arguments: ['{"to":["bo@buyer.example"],"subject":"New","text":"The "best" prices"}'] },
      { toolCall, arguments: ['{"to":["cleo@buyer.example"],"subject":"Our pri'] },
    ];
    model.play({ steps, end: "length" }, ["Both have our prices"], ["Both have our prices"]);
    const run = await new ChatClient(host, model).say("Send both customers our prices");
    await run.end();
    expect(resultsOf(run)).toMatchObject([
      { noticeCard: { sentMail: { recipients: ["bo@buyer.example"], subject: "New", state: "failed" } } },
      {
        noticeCard: { sentMail: { recipients: ["cleo@buyer.example"], subject: "Our pri", state: "failed" } },
      },
    ]);
  });

  test("needs the user's leave once: whether it has left, he is told without a question", async () => {
    const chat = new ChatClient(host, model);
    const send: ToolCall = ["email_send", { to: ["cleo@buyer.example"], subject: "Offer", text: "Prices" }];
    playCalls(model, send);
    const first = await chat.say("Send Cleo our offer");
    await first.end();
    await (await chat.decide(first, true)).end();
    expect(servers.smtp.received.splice(0)).toHaveLength(1);
    expect(await resultOfLast(chat, send)).toMatchObject({ duplicate: true });
    // Another chat writes it in other words.
    const anew: ToolCall = ["email_send", { ...send[1], text: "Our offer" }];
    expect(await resultOfLast(new ChatClient(host, model), anew)).toContain("cleo@buyer.example 发过“Offer”");
    // Whatever the model makes of that, the user reads what has not left, also where nothing is asked.
    playCalls(model, anew);
    const named = await new ChatClient(host, model).say("Write to cleo@buyer.example that prices rise");
    await named.end();
    expect(resultsOf(named)).toMatchObject([{ noticeCard: { sentMail: { state: "served" } } }]);
    expect(servers.smtp.received).toEqual([]);

    // Who has asked first, and got his answer, has not reacted to it by that.
    const dora = { to: ["dora@buyer.example"], text: "The lamp LP-30 is USD 8.10" };
    servers.imap.deliver(EMAIL, rawMessage({ From: "dora@buyer.example", Subject: "Lamps LP-30, black" }));
    const { messages } = await resultOfLast(newChat(), ["email_search", { from: "dora" }]);
    const answer = { ...dora, subject: "Re: Lamps LP-30, black", answers: messages[0] };
    expect(await resultOfLast(newChat(), ["email_send", answer])).toMatchObject({ accepted: dora.to });
    expect(
      await resultOfLast(new ChatClient(host, model), ["email_send", { ...dora, subject: "Price" }]),
    ).toContain("dora@buyer.example 发过“Re: Lamps LP-30, black”");
    const other = { ...dora, subject: "Lamps LP-45, black", text: "Here is the other one" };
    expect(await resultOfLast(newChat(), ["email_send", other])).toMatchObject({ accepted: dora.to });
    expect(servers.smtp.received.splice(0)).toHaveLength(2);
  });

  test("goes to whom a sloppy call means, with the file that it names, or the model reads what is wrong", async () => {
    writeFileSync(join(host.home, "价格表.csv"), "M8,0.12");
    const to = "Marco Rossi <marco@rossi.example>, Weber, Anna <anna@rossi.example>";
    const sloppy = { to, title: "Offer", body: "**Our** prices", attachments: "价格表.csv" };
    expect(await resultOfLast(newChat(), ["email_send", sloppy])).toMatchObject({
      accepted: ["marco@rossi.example", "anna@rossi.example"],
    });
    const [{ source = Buffer.of() } = {}] = servers.smtp.received.splice(0);
    expect(await simpleParser(source)).toMatchObject({
      html: expect.stringContaining("<strong>Our</strong>"),
      attachments: [{ filename: "价格表.csv" }],
    });
    for (const [changes, fault] of [
      [{ to: "Marco" }, /"to" has no mail address in "Marco"/],
      [{ files_to_attach: "价格表.csv" }, /no parameter "files_to_attach"; there are: .*attachments/],
      [{ attachments: "价格表.pdf" }, /没有这个附件：.*价格表.pdf/],
      [{ in_reply_to: { message_id: "<1@buyer.example>" } }, /"answers" must be an object with the uid/],
      [{ body: "Dear [Customer Name]" }, /\[Customer Name\] 还没有填写/],
    ] as const)
      expect(await resultOfLast(newChat(), ["email_send", { ...sloppy, ...changes }])).toMatch(fault);
    expect(servers.smtp.received).toEqual([]);

    servers.imap.deliver(EMAIL, rawMessage({ From: "Greta <greta@lamps.example>", Subject: "Greta's" }));
    servers.imap.deliver(EMAIL, rawMessage({ From: "Marco <marco@rossi.example>", Subject: "Marco's" }));
    const { messages } = await resultOfLast(newChat(), ["email_search", { sender: "marco" }]);
    expect(messages).toMatchObject([{ subject: "Marco's" }]);
  });

  test("about something else than the last one before a crash shows that only that one has left, then leaves", async () => {
    const write = (subject: string): ToolCall => [
      "email_send",
      { to: ["finn@buyer.example"], subject, text: `Your ${subject}?` },
    ];
    servers.smtp.received.length = 0;
    const [toolCall, input] = write("order");
    model.play([{ toolCall, arguments: input }], [new Promise(() => {})]);
    const asked = model.requests.length;
    const lost = await new ChatClient(host, model).say("Ask finn@buyer.example for his order");
    await expect.poll(() => model.requests.length).toBe(asked + 2);
    await host.kill();
    await lost.end().catch(() => {});
    host = await TestHost.start({ home: host.home, env: servers.env });

    playCalls(model, write("address"), write("address"));
    const next = await new ChatClient(host, model).say("Ask finn@buyer.example for his address");
    await next.end();
    expect(resultsOf(next)).toMatchObject([
      { isError: true, noticeCard: { sentMail: { state: "served" } } },
      { isError: false, text: expect.stringContaining('"accepted"') },
    ]);
    expect(servers.smtp.received.splice(0)).toHaveLength(2);
  });
});
